import { useEffect, useEffectEvent, useState } from 'react';
import { flavorName, isEntryEnabled } from '#/core/servers/mediaServerEntries';
import type { MediaServerEntry } from '#/core/servers/mediaServerTypes';
import { t } from '#/i18n/messages';
import { useDialog } from '#/ui/dialogs/DialogProvider';
import { KeyRound, Power, Unlink } from '#/ui/icons/icons';
import { DetailAccountCard, DetailDangerButton, DetailFooter, type StatusTone } from '#/ui/settingRows/detailParts';
import { Row, ToggleRow } from '#/ui/settingRows/Row';
import { SettingsGroup } from '#/ui/settingRows/SettingsGroup';
import type { MediaServerStatus } from '../../rules/serverStatus';
import { MS_TEXT, signInButtonLabel, statusLabel } from '../../rules/serverTexts';
import { type LinkedServer, useMediaServers } from '../../useMediaServers';
import { MediaServerLogo } from '../MediaServerLogo';
import { ServerLibraries } from './ServerLibraries';
import { QuickConnectApproval, SignInRequests } from './signInApprovals';

const TONES: Partial<Record<MediaServerStatus, StatusTone>> = {
  ONLINE: 'ok',
  STARTING: 'warn',
  AUTH_REQUIRED: 'warn',
  NO_TOKEN: 'warn',
  OFFLINE: 'bad',
  FORBIDDEN: 'bad',
  TOO_OLD: 'bad',
  UNSUPPORTED: 'bad',
};

interface DetailProps {
  entryId: string;
  /** Called when the server is no longer linked. */
  onBack: () => void;
  onSignInAgain: (entry: MediaServerEntry) => void;
}

function ServerCard({ server, onSignInAgain }: { server: LinkedServer } & Pick<DetailProps, 'onSignInAgain'>) {
  const { entry, signedIn, state } = server;
  const { refreshStatus } = useMediaServers();
  const [isChecking, setChecking] = useState(false);
  useEffect(() => {
    if (signedIn) void refreshStatus(entry.id);
  }, [entry.id, signedIn, refreshStatus]);
  const check = () => {
    setChecking(true);
    void refreshStatus(entry.id).finally(() => setChecking(false));
  };
  const isShown = isEntryEnabled(entry);
  const who = { userName: entry.userName, flavor: flavorName(entry.type) };
  const needsSignIn = state === 'AUTH_REQUIRED' || state === 'NO_TOKEN';
  return (
    <DetailAccountCard
      logo={<MediaServerLogo flavor={entry.type} size={24} />}
      name={entry.name}
      status={isShown ? statusLabel(state) : t('Hidden')}
      statusTone={(isShown && state && TONES[state]) || 'muted'}
      trailing={
        signedIn
          ? { label: t('Check'), accessibilityLabel: t('Check connection'), busy: isChecking, onPress: check }
          : undefined
      }
      notes={[
        signedIn ? t('Signed in as {userName} · {flavor}', who) : t('{userName} on {flavor}', who),
        entry.awayAddress ? t('Reachable at home and away.') : t('Known at one address.'),
      ]}
      action={needsSignIn ? { label: signInButtonLabel(state), onPress: () => onSignInAgain(entry) } : undefined}
    />
  );
}

export function MediaServerDetail({ entryId, onBack, onSignInAgain }: DetailProps) {
  const { servers, updateEntry, unlink } = useMediaServers();
  const { showDialog } = useDialog();
  const [isApproving, setApproving] = useState(false);
  const [isUnlinking, setUnlinking] = useState(false);
  const server = servers.find(({ entry }) => entry.id === entryId);
  // Whether the server was unlinked, here or on another device.
  const isGone = !server;
  const leave = useEffectEvent(onBack);
  useEffect(() => {
    if (isGone) leave();
  }, [isGone]);
  if (!server) return null;
  const { entry, signedIn, state } = server;
  const { name } = entry;
  const canApprove = signedIn && entry.type === 'jellyfin';

  const unlinkNow = () => {
    setUnlinking(true);
    void unlink(entryId).catch(onBack);
  };
  const askToUnlink = () =>
    showDialog({
      title: t('Unlink {name}?', { name }),
      message: t(
        'Everything from this {name} server disappears from Kinzo on this profile. Your server and its files are not changed.',
        { name: flavorName(entry.type) },
      ),
      icon: Unlink,
      destructive: true,
      actions: [{ label: t('Keep') }, { label: t('Unlink'), destructive: true, onPress: unlinkNow }],
    });

  return (
    <>
      <ServerCard server={server} onSignInAgain={onSignInAgain} />
      {signedIn && <SignInRequests entry={entry} />}
      {signedIn && <ServerLibraries entry={entry} isOnline={state === 'ONLINE'} />}
      <SettingsGroup title={t('Options')}>
        <ToggleRow
          icon={Power}
          label={t('Show this server')}
          sublabel={t('Off hides it everywhere. It stays linked.')}
          sublabelLines={2}
          value={isEntryEnabled(entry)}
          onToggle={(enabled) => updateEntry(entryId, { enabled })}
          last={!canApprove}
        />
        {canApprove && (
          <Row
            icon={KeyRound}
            label={t('Approve a sign-in')}
            sublabel={t('Type the code another device shows.')}
            sublabelLines={2}
            onPress={() => setApproving(!isApproving)}
            last={!isApproving}
          />
        )}
        {canApprove && isApproving && <QuickConnectApproval entry={entry} />}
      </SettingsGroup>
      <DetailDangerButton
        label={isUnlinking ? t('Unlinking…') : t('Unlink {name}', { name })}
        onPress={isUnlinking ? undefined : askToUnlink}
      />
      <DetailFooter text={MS_TEXT.footer} />
    </>
  );
}
