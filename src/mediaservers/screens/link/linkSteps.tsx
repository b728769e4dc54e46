import { useEffect, useState } from 'react';
import { ActivityIndicator, Pressable, Text, View } from 'react-native';
import { useStore } from 'zustand';
import { flavorName } from '#/core/servers/mediaServerEntries';
import type { MediaServerFlavor } from '#/core/servers/mediaServerTypes';
import { t } from '#/i18n/messages';
import { NimboButton } from '#/ui/controls/NimboButton';
import { FormField } from '#/ui/form/FormField';
import { ChevronRight } from '#/ui/icons/icons';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { handoffCountdown } from '../../handoff/handoffText';
import type { DiscoveredServer } from '../../registry/mediaServerDiscovery';
import { addressParts } from '../../rules/serverAddresses';
import { MediaServerLogo } from '../MediaServerLogo';
import type { LinkStore } from './linkStore';
import { NO_AUTOCORRECT, stepStyles } from './stepStyles';

export const serverLabel = (flavor: MediaServerFlavor, address: string): string =>
  `${flavorName(flavor)} · ${addressParts(address)?.authority ?? address}`;

function Waiting({ text }: { text: string }) {
  const styles = useThemedStyles(themedStyles);
  const step = useThemedStyles(stepStyles);
  return (
    <View style={styles.waiting}>
      <ActivityIndicator aria-hidden size="small" color={useThemeColors().primary} />
      <Text style={step.note}>{text}</Text>
    </View>
  );
}

interface FoundServersProps {
  /** Null while the search runs. */
  found: DiscoveredServer[] | null;
  disabled: boolean;
  onPick: (address: string) => void;
}

export function DiscoveredServers({ found, disabled, onPick }: FoundServersProps) {
  const styles = useThemedStyles(themedStyles);
  const step = useThemedStyles(stepStyles);
  const { textMuted } = useThemeColors();
  return (
    <View style={step.field}>
      <Text style={step.label}>{t('Servers on your network')}</Text>
      {!found && <Waiting text={t('Looking...')} />}
      {found?.length === 0 && <Text style={step.note}>{t('None found. Type the address below.')}</Text>}
      {found?.map(({ address, name, flavor }) => (
        <Pressable
          key={address}
          role="button"
          disabled={disabled}
          onPress={() => onPick(address)}
          style={({ pressed }) => [styles.found, (pressed || disabled) && styles.dimmed]}
        >
          <View aria-hidden>
            <MediaServerLogo flavor={flavor} />
          </View>
          <View style={styles.foundTexts}>
            <Text numberOfLines={1} style={styles.name}>
              {name}
            </Text>
            <Text numberOfLines={1} style={step.note}>
              {serverLabel(flavor, address)}
            </Text>
          </View>
          <ChevronRight size={16} color={textMuted} />
        </Pressable>
      ))}
    </View>
  );
}

interface AddressStepProps {
  link: LinkStore;
  address: string;
  onChange: (address: string) => void;
}

export function AddressStep({ link, address, onChange }: AddressStepProps) {
  const step = useThemedStyles(stepStyles);
  const isBusy = useStore(link.store, ({ busy }) => busy !== null);
  const submit = () => link.continueWith(address);
  return (
    <>
      <View style={step.field}>
        <Text style={step.label}>{t('Server address')}</Text>
        <FormField
          {...NO_AUTOCORRECT}
          label={t('Like 192.168.1.10:8096')}
          aria-label={t('Server address')}
          inputMode="url"
          readOnly={isBusy}
          value={address}
          onChangeText={onChange}
          onSubmitEditing={submit}
        />
      </View>
      <NimboButton label={t('Continue')} busy={isBusy} onPress={submit} />
    </>
  );
}

export function QuickConnectStep({ code, onCancel }: { code: string; onCancel: () => void }) {
  const styles = useThemedStyles(themedStyles);
  return (
    <>
      <View role="status" aria-label={t('Code {split}', { split: [...code].join(' ') })} style={styles.codeBox}>
        <Text selectable style={styles.code}>
          {code}
        </Text>
      </View>
      <Waiting text={t('Waiting for approval...')} />
      <NimboButton kind="secondary" label={t('Sign in with user name and password')} onPress={onCancel} />
    </>
  );
}

export function HandoffStep(props: { expiresAt: number; serverName: string; onCancel: () => void }) {
  const step = useThemedStyles(stepStyles);
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, []);
  return (
    <>
      <Waiting
        text={t('Approve on your other device. This request ends in {mmss}.', {
          mmss: handoffCountdown(props.expiresAt - now),
        })}
      />
      <Text style={step.note}>
        {t('Open Kinzo on a device that is signed in to {server}.', { server: props.serverName })}
      </Text>
      <NimboButton kind="secondary" label={t('Cancel')} onPress={props.onCancel} />
    </>
  );
}

const themedStyles = themed((colors) => ({
  waiting: { flexDirection: 'row', alignItems: 'center', gap: 10, minHeight: 24 },
  found: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 12,
    paddingVertical: 10,
    paddingHorizontal: 14,
    borderRadius: radius.lg,
    backgroundColor: 'rgba(255, 255, 255, 0.055)',
  },
  foundTexts: { flex: 1, minWidth: 0 },
  name: { color: colors.text, fontSize: 15, fontWeight: '600' },
  dimmed: { opacity: 0.6 },
  codeBox: { paddingVertical: 20, borderRadius: radius.lg, backgroundColor: colors.primaryMuted },
  code: { color: colors.text, fontSize: 36, fontWeight: '800', letterSpacing: 8, textAlign: 'center' },
}));
