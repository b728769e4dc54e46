import { useEffect, useEffectEvent, useState } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import { useStore } from 'zustand';
import { useStableCallback } from '#/cards/useStableCallback';
import { systemClock } from '#/core/clock';
import { reportMediaServerFailure } from '#/core/reports/telemetry';
import { flavorName } from '#/core/servers/mediaServerEntries';
import type { MediaServerEntry, MediaServerFlavor } from '#/core/servers/mediaServerTypes';
import { useAuthStore } from '#/core/session/AuthProvider';
import { useSettingsStore } from '#/core/settings/SettingsProvider';
import { t } from '#/i18n/messages';
import { showSystemToast } from '#/platform/toast';
import { NimboButton } from '#/ui/controls/NimboButton';
import { askToConfirm } from '#/ui/dialogs/confirmation';
import { useDialog } from '#/ui/dialogs/DialogProvider';
import { FormNotice } from '#/ui/form/FormNotice';
import { ShieldAlert } from '#/ui/icons/icons';
import { SettingsGroup } from '#/ui/settingRows/SettingsGroup';
import { colors } from '#/ui/theme/colors';
import { mediaServerHandoff } from '../../handoff/mediaServerHandoff';
import { type DiscoveredServer, discoverServers, probeAddress } from '../../registry/mediaServerDiscovery';
import { deviceName, mediaServerRegistry, newId } from '../../registry/mediaServerRegistry';
import { MS_TEXT } from '../../rules/serverTexts';
import { useMediaServers } from '../../useMediaServers';
import { MediaServerLogo } from '../MediaServerLogo';
import { AddressStep, DiscoveredServers, HandoffStep, QuickConnectStep, serverLabel } from './linkSteps';
import { createLinkStore } from './linkStore';
import { SignInStep } from './SignInStep';

interface LinkFlowProps {
  flavor: MediaServerFlavor;
  /** The linked server to sign in to again. */
  entry?: MediaServerEntry;
  onLinked: (entryId: string) => void;
}

export const connectLabel = (flavor: MediaServerFlavor): string =>
  flavor === 'jellyfin' ? t('Connect a Jellyfin server') : t('Connect an Emby server');

function useServerLink({ flavor, entry, onLinked }: LinkFlowProps) {
  const settings = useSettingsStore();
  const auth = useAuthStore();
  const { saveLink } = useMediaServers();
  const { showDialog } = useDialog();
  const showLinked = useStableCallback(onLinked);
  const [link] = useState(() =>
    createLinkStore(
      { flavor, entry },
      {
        clock: systemClock,
        handoff: mediaServerHandoff,
        deviceName: deviceName(),
        newId,
        detectServer: mediaServerRegistry.detectServer,
        linkClient: mediaServerRegistry.linkClient,
        probeAddress,
        report: reportMediaServerFailure,
        entries: () => settings.getState().settings.mediaServers ?? [],
        saveLink,
        onLinked: showLinked,
        hasAccount: () => auth.getState().isAuthenticated,
        showToast: showSystemToast,
        confirmPlainHttp: () =>
          askToConfirm(
            showDialog,
            { title: t('Not encrypted'), message: MS_TEXT.httpNote, icon: ShieldAlert },
            t('Continue'),
          ),
      },
    ),
  );
  return link;
}

/** A card for finding a server and signing in to it. Needs a new `key` when `flavor` or `entry` changes. */
export function MediaServerLinkFlow(props: LinkFlowProps) {
  const { flavor, entry } = props;
  const link = useServerLink(props);
  const { server, waiting, busy, error } = useStore(link.store);
  const [address, setAddress] = useState(entry?.address ?? '');
  // Stored here, so that changing the address keeps them.
  const [credentials, setCredentials] = useState({ userName: entry?.userName ?? '', password: '' });
  const [found, setFound] = useState<DiscoveredServer[] | null>(null);

  const begin = useEffectEvent(() => (entry ? link.continueWith(entry.address) : discoverServers().then(setFound)));
  useEffect(() => {
    void begin();
    return link.cancel;
  }, [link]);
  const pick = (picked: string) => {
    setAddress(picked);
    void link.continueWith(picked);
  };

  const name = server?.serverName ?? entry?.name;
  const lead = server
    ? waiting?.kind === 'quick' &&
      t('Approve this code in {name}: Dashboard or your profile > Quick Connect.', { name: flavorName(flavor) })
    : t('Watch the movies and shows on your own server in Kinzo.');
  return (
    <SettingsGroup>
      <View style={styles.card}>
        <View style={styles.line}>
          <MediaServerLogo flavor={flavor} size={40} />
          <View style={styles.titles}>
            {!entry && <Text style={styles.step}>{t('Step {value} of 2', { value: server ? 2 : 1 })}</Text>}
            <Text role="heading" aria-level={2} numberOfLines={2} style={styles.title}>
              {name ? t('Sign in to {name}', { name }) : connectLabel(flavor)}
            </Text>
          </View>
        </View>
        <View style={styles.line}>
          <Text selectable style={styles.lead}>
            {lead || (server && serverLabel(flavor, server.address))}
          </Text>
          {server && !waiting && !entry && (
            <NimboButton
              kind="text"
              label={t('Change')}
              accessibilityLabel={t('Change server address')}
              onPress={link.changeAddress}
              style={styles.change}
            />
          )}
        </View>
        {!server && !entry && <DiscoveredServers found={found} disabled={busy !== null} onPick={pick} />}
        {!server && <AddressStep link={link} address={address} onChange={setAddress} />}
        {server && !waiting && (
          <SignInStep
            link={link}
            server={server}
            credentials={credentials}
            onChange={(changed) => setCredentials((current) => ({ ...current, ...changed }))}
          />
        )}
        {waiting?.kind === 'quick' && <QuickConnectStep code={waiting.code} onCancel={link.cancel} />}
        {waiting?.kind === 'handoff' && (
          <HandoffStep expiresAt={waiting.expiresAt} serverName={entry?.name ?? ''} onCancel={link.cancel} />
        )}
        <FormNotice text={error} />
        <Text style={styles.footnote}>{MS_TEXT.footer}</Text>
      </View>
    </SettingsGroup>
  );
}

const styles = StyleSheet.create({
  card: { gap: 16, padding: 20 },
  line: { flexDirection: 'row', alignItems: 'center', gap: 14 },
  titles: { flex: 1, minWidth: 0, gap: 2 },
  step: { color: colors.textSecondary, fontSize: 11, fontWeight: '700', letterSpacing: 1, textTransform: 'uppercase' },
  title: { color: colors.text, fontSize: 19, fontWeight: '800' },
  lead: { flex: 1, color: colors.textSecondary, fontSize: 14, lineHeight: 20 },
  change: { marginVertical: -12, marginEnd: -8 },
  footnote: {
    paddingTop: 14,
    borderTopWidth: StyleSheet.hairlineWidth,
    borderTopColor: 'rgba(255, 255, 255, 0.08)',
    color: colors.textSecondary,
    fontSize: 12,
    lineHeight: 17,
  },
});
