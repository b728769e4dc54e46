import { useEffect, useState } from 'react';
import { ActivityIndicator, Pressable, Text, View } from 'react-native';
import { useStore } from 'zustand';
import { useProfiles } from '#/account/ProfileProvider';
import { systemClock } from '#/core/clock';
import { useAuth } from '#/core/session/AuthProvider';
import { useSettings } from '#/core/settings/SettingsProvider';
import { storage } from '#/core/storage';
import { t } from '#/i18n/messages';
import { openLink } from '#/platform/links';
import { showSystemToast } from '#/platform/toast';
import { confirmation } from '#/ui/dialogs/confirmation';
import { useDialog } from '#/ui/dialogs/DialogProvider';
import { CloudUpload, ExternalLink, Home, Link2, ListChecks, RefreshCw } from '#/ui/icons/icons';
import { DetailDangerButton } from '#/ui/settingRows/detailParts';
import { Row, ToggleRow } from '#/ui/settingRows/Row';
import { SettingsGroup } from '#/ui/settingRows/SettingsGroup';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { useTrackers } from '../TrackerProviders';
import { catchUpDescription, catchUpVisible, getTrackerCatchUp, sendTrackerCatchUp } from '../trackerCatchUp';
import { awaitingFirstImport, type TrackerDescriptor, type TrackerStatus } from '../trackerRegistry';
import { TRACKER_CLIENTS } from '../trackerServices';
import type { TrackerState } from '../trackerStore';
import { useRelativeTime } from './syncedAgo';
import { TrackerAccountCard } from './TrackerAccountCard';
import { TrackerConnectCard } from './TrackerConnectCard';
import { TrackerGuestNotice } from './TrackerGuestNotice';
import { TrackerStats } from './TrackerStatChip';
import { createTrackerPageStore, type TrackerPageState, type TrackerPageStore } from './trackerPageStore';

interface TrackerDetailProps {
  info: TrackerDescriptor;
  /** Returns to the list of connections. */
  onBack: () => void;
}

/** The settings page of one tracker: links and unlinks the account and shows its state. */
export function TrackerDetail(props: TrackerDetailProps) {
  const styles = useThemedStyles(themedStyles);
  const profileId = useProfiles((state) => state.activeProfile?.id ?? null);
  const isSignedIn = useAuth(({ user }) => user !== null);
  if (!isSignedIn) {
    return (
      <View style={styles.guestNotice}>
        <TrackerGuestNotice name={props.info.name} />
      </View>
    );
  }
  // The key resets the page's state when the profile changes.
  return <ProfileTracker key={`${props.info.id} ${profileId}`} profileId={profileId} {...props} />;
}

function ProfileTracker({ info, onBack, profileId }: TrackerDetailProps & { profileId: string | null }) {
  const styles = useThemedStyles(themedStyles);
  const { textSecondary } = useThemeColors();
  const { showDialog } = useDialog();
  const tracker = useTrackers()[info.id];
  const { status, error } = tracker;
  const syncedAgo = useRelativeTime(status?.lastSyncAt);
  const [page] = useState(() =>
    createTrackerPageStore({
      info,
      profileId,
      tracker,
      openLink,
      showDialog,
      service: TRACKER_CLIENTS[info.id],
      catchUp: { read: getTrackerCatchUp, send: sendTrackerCatchUp },
      storage,
      clock: systemClock,
      catchUpIcon: CloudUpload,
    }),
  );
  const state = useStore(page.store);
  const isReady = !!status?.connected && !status.needsReauth && !awaitingFirstImport(status);
  useEffect(() => page.open(), [page]);
  useEffect(() => void page.followLink(isReady), [page, isReady]);

  if (status && !status.configured) {
    return (
      <SettingsGroup>
        <Row
          icon={Link2}
          label={t('Not available yet')}
          sublabel={t('This tracker cannot be connected right now. Try again later.')}
          sublabelLines={3}
          last
        />
      </SettingsGroup>
    );
  }
  // If the status failed to load, the account may be linked already, so the page doesn't offer to link it.
  const needsConnecting = status ? !status.connected || status.needsReauth || status.reconnectSuggested : !error;
  const credit = info.settingsCredit;
  return (
    <View>
      <TrackerAccountCard info={info} status={status} error={error} syncedAgo={syncedAgo} />
      {needsConnecting && (
        <TrackerConnectCard info={info} status={status} page={state} connect={() => void page.connect()} />
      )}
      {status?.connected && status.stats?.summary && <TrackerStats summary={status.stats.summary} />}
      {error && (
        <Text role="alert" style={styles.error}>
          {error}
        </Text>
      )}
      {status?.connected && (
        <LinkedGroups
          info={info}
          tracker={tracker}
          status={status}
          syncedAgo={syncedAgo}
          page={page}
          state={state}
          onBack={onBack}
        />
      )}
      <Pressable
        role="link"
        onPress={() => openLink(credit.url(status)).catch(() => {})}
        style={({ pressed }) => [styles.credit, pressed && styles.pressed]}
      >
        <ExternalLink size={13} color={textSecondary} />
        <Text style={styles.creditText}>{credit.text}</Text>
      </Pressable>
    </View>
  );
}

interface LinkedGroupsProps extends TrackerDetailProps {
  tracker: TrackerState;
  status: TrackerStatus;
  syncedAgo: string;
  page: TrackerPageStore;
  state: TrackerPageState;
}

/** Settings and actions for a linked account. */
function LinkedGroups({ info, tracker, status, syncedAgo, page, state, onBack }: LinkedGroupsProps) {
  const styles = useThemedStyles(themedStyles);
  const { primary } = useThemeColors();
  const { showDialog } = useDialog();
  const { name, copy, cwToggleKey } = info;
  const isShownOnHome = useSettings(({ settings }) => settings[cwToggleKey] !== false);
  const updateSettings = useSettings((settings) => settings.updateSettings);
  const { settings } = status;
  const { isSent, catchUpError } = state;
  const offersCatchUp = isSent || catchUpVisible(state.offer);

  function askToDisconnect(): void {
    const disconnect = async () => {
      onBack();
      if (!(await tracker.disconnect())) showSystemToast(t('Failed to disconnect {name}', { name }));
    };
    const question = { title: t('Disconnect {name}?', { name }), message: copy.disconnectMessage() };
    showDialog(confirmation(question, t('Disconnect'), disconnect));
  }

  return (
    <>
      <SettingsGroup title={t('Connection')}>
        <Row
          icon={RefreshCw}
          label={t('Sync now')}
          sublabel={
            syncedAgo
              ? t('Last synced {formatRelativeTime}. Pulls your {name} {dataNoun}.', {
                  formatRelativeTime: syncedAgo,
                  name,
                  dataNoun: copy.dataNoun(),
                })
              : t('Pull your {name} {dataNoun} into Kinzo.', { name, dataNoun: copy.dataNoun() })
          }
          sublabelLines={2}
          onPress={() => void tracker.syncNow()}
          right={tracker.isSyncing ? <ActivityIndicator color={primary} /> : undefined}
          last={!offersCatchUp}
        />
        {offersCatchUp && <CatchUpRow name={name} state={state} send={() => void page.sendCatchUp()} />}
      </SettingsGroup>
      {catchUpError && (
        <Text role="alert" style={styles.error}>
          {catchUpError}
        </Text>
      )}
      <SettingsGroup title={t('Sync')}>
        <ToggleRow
          icon={RefreshCw}
          label={t('Sync')}
          sublabel={t('Two-way sync with {name}.', { name })}
          value={status.enabled}
          onToggle={(isOn) => void tracker.setEnabled(isOn)}
        />
        <ToggleRow
          icon={ListChecks}
          label={t('Sync watchlist')}
          sublabel={t('Mirror {name} into the Library tab.', { name })}
          value={settings?.syncWatchlist !== false}
          onToggle={(syncWatchlist) => void tracker.setSettings({ syncWatchlist })}
          last
        />
      </SettingsGroup>
      <SettingsGroup title={t('On Home')}>
        <ToggleRow
          icon={Home}
          label={t('Show {name} Continue Watching on Home', { name })}
          value={isShownOnHome && settings?.importWatchedHistory !== false}
          onToggle={(isOn) => {
            updateSettings({ [cwToggleKey]: isOn });
            void tracker.setSettings({ importWatchedHistory: isOn });
          }}
          last
        />
      </SettingsGroup>
      <DetailDangerButton label={t('Disconnect {name}', { name })} onPress={askToDisconnect} />
    </>
  );
}

function CatchUpRow({ name, state, send }: { name: string; state: TrackerPageState; send: () => void }) {
  const { offer, isSending, isSent } = state;
  const action = isSending ? t('Sending...') : t('Send to {name}', { name });
  return (
    <Row
      icon={CloudUpload}
      label={t('Bring {name} up to date', { name })}
      sublabel={
        isSent || !offer
          ? t('Sent. {name} will show them within a few minutes.', { name })
          : catchUpDescription(name, offer)
      }
      sublabelLines={4}
      valueText={isSent ? undefined : action}
      onPress={isSent ? undefined : send}
      last
    />
  );
}

const themedStyles = themed((colors) => ({
  guestNotice: { paddingTop: 48 },
  error: { marginTop: 12, marginHorizontal: 24, color: colors.error, fontSize: 13, lineHeight: 18 },
  credit: { flexDirection: 'row', alignItems: 'center', justifyContent: 'center', gap: 6, paddingVertical: 16 },
  pressed: { opacity: 0.7 },
  creditText: { color: colors.textSecondary, fontSize: 12 },
}));
