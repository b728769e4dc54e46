import { useEffect, useEffectEvent, useState } from 'react';
import { Pressable, StyleSheet, Text, View } from 'react-native';
import { useAuth } from '#/core/session/AuthProvider';
import { t } from '#/i18n/messages';
import { TrackerGuestNotice } from '#/library/trackers/account/TrackerGuestNotice';
import { TrackerLogo } from '#/library/trackers/TrackerLogo';
import { useTrackers } from '#/library/trackers/TrackerProviders';
import { trackerItemKey } from '#/library/trackers/trackerItems';
import { awaitingFirstImport, TRACKERS, type TrackerId } from '#/library/trackers/trackerRegistry';
import type { TrackerState } from '#/library/trackers/trackerStore';
import { accessibleLabel } from '#/ui/controls/accessibleLabel';
import { NimboButton } from '#/ui/controls/NimboButton';
import { PullToRefresh } from '#/ui/controls/PullToRefresh';
import { ScreenNotice } from '#/ui/controls/ScreenNotice';
import { ExternalLink, Film, RefreshCw } from '#/ui/icons/icons';
import { useDelayedFlag } from '#/ui/motion/delayedFlag';
import { useRootNavigation } from '#/ui/navigation/routes';
import { colors } from '#/ui/theme/colors';
import { openTrackerPage, TrackerItemCard } from './LibraryCards';
import { InProgressRow, LibraryRowsSkeleton, PaneHeading, PaneRow, PaneScroll } from './paneParts';
import type { KinzoLibrary } from './useKinzoLibraryRows';
import { hasLiveTrackerConnection, useTrackerRows } from './useTrackerRows';

const PLAYBACKS_TIMEOUT_MS = 2500;

/**
 * Reloads whenever the pane is shown. The rows wait briefly for the titles in progress, which would push them down if
 * they appeared later. Shows the last error until the library has loaded, since any successful request clears `error`.
 */
function useTrackerLoads(tracker: TrackerState, active: boolean, name: string) {
  const { status, library, playbacks, error, loadLibrary, loadPlaybacks } = tracker;
  const [hasResponse, setHasResponse] = useState(false);
  const [isSettled, setSettled] = useState(false);
  const load = useEffectEvent(async () => {
    const playing = hasLiveTrackerConnection(status) ? loadPlaybacks() : null;
    const result = await loadLibrary({ background: true });
    setHasResponse(true);
    await (playing ?? (hasLiveTrackerConnection(result) && loadPlaybacks()));
    setSettled(true);
  });
  useEffect(() => {
    if (active) void load();
  }, [active]);
  const isLate = useDelayedFlag(active && !isSettled, PLAYBACKS_TIMEOUT_MS);

  const [lastError, setLastError] = useState(error);
  if (error && error !== lastError) setLastError(error);
  const isLinked =
    hasLiveTrackerConnection(library) || (!library && (status ? hasLiveTrackerConnection(status) : !!lastError));
  const hasFailed = isLinked && !library && (hasResponse || !!error);
  const failure = error ?? (hasFailed ? (lastError ?? t('Failed to load {name} library', { name })) : null);
  const waitsForLists = !library && !hasResponse && (!status || isLinked);
  const waitsForPlaybacks = !!library && isLinked && !playbacks && !isSettled && !isLate;
  return { isLinked, failure, isWaiting: !failure && (waitsForLists || waitsForPlaybacks) };
}

interface TrackerSourcePaneProps {
  trackerId: TrackerId;
  active: boolean;
  library: KinzoLibrary;
}

export function TrackerSourcePane({ trackerId, active, library }: TrackerSourcePaneProps) {
  const navigation = useRootNavigation();
  const isSignedIn = useAuth(({ user }) => user !== null);
  const tracker = useTrackers()[trackerId];
  const { name, logo, libraryCredit, copy } = TRACKERS[trackerId];
  const { isLinked, isWaiting, failure } = useTrackerLoads(tracker, active, name);
  const { rows, inProgress, isChecking } = useTrackerRows(trackerId, library.orderSources);
  const { isSyncing, status } = tracker;
  // Cached lists look current, so a failure needs a warning.
  const warning = failure ?? (status?.needsReauth ? copy.reauth() : null);
  const sync = async () => {
    // Stops after a failed sync, since further requests would clear the error before the user has read it.
    if ((await tracker.syncNow()) === null) return;
    if (hasLiveTrackerConnection(await tracker.loadLibrary())) await tracker.loadPlaybacks();
  };

  if (!isSignedIn) return <TrackerGuestNotice name={name} />;
  if (isWaiting || (isChecking && rows.length === 0) || (isLinked && tracker.isLoading && tracker.items.length === 0)) {
    return <LibraryRowsSkeleton label={t('Loading your {name} library', { name })} />;
  }
  if (status && !status.configured) {
    return (
      <ScreenNotice
        plain
        icon={Film}
        title={t('Not available yet')}
        text={t('This tracker cannot be connected right now. Try again later.')}
      />
    );
  }
  if (!isLinked) {
    const isPaused = (tracker.library ?? status)?.connected;
    return (
      <ScreenNotice
        plain
        icon={Film}
        title={isPaused ? t('Paused') : t('Not connected to {name}', { name })}
        text={
          isPaused
            ? t('Switch on “Sync” in Settings to see your {name} lists here.', { name })
            : t('Connect {name} for this profile in Settings to see its {dataNoun} here.', {
                name,
                dataNoun: copy.dataNoun(),
              })
        }
      >
        <NimboButton
          label={t('Open Connections')}
          accessibilityLabel={t('Open Connections in Settings')}
          onPress={() => navigation.navigate('MainTabs', { screen: 'Settings', params: { page: 'connections' } })}
        />
      </ScreenNotice>
    );
  }
  return (
    <PullToRefresh refreshing={isSyncing} onRefresh={sync}>
      <PaneScroll>
        <PaneHeading title={name} subtitle={tracker.library?.username} error={warning}>
          <NimboButton
            kind="secondary"
            icon={RefreshCw}
            label={isSyncing ? t('Syncing…') : t('Sync')}
            accessibilityLabel={t('Sync {name}', { name })}
            disabled={isSyncing}
            onPress={sync}
            style={styles.button}
          />
        </PaneHeading>
        <InProgressRow entries={inProgress} library={library} />
        {rows.map((row) => (
          <PaneRow
            key={row.id}
            row={row}
            source={trackerId}
            keyOf={trackerItemKey}
            renderCard={(item, size) => (
              <TrackerItemCard item={item} {...size} trackerName={name} signals={library.episodeSignals} />
            )}
          />
        ))}
        {!failure && rows.length + inProgress.length === 0 && (
          <View style={styles.notice}>
            {awaitingFirstImport(status) && !status?.lastError ? (
              <ScreenNotice plain icon={Film} title={t('Loading your {name} library', { name })} />
            ) : (
              <ScreenNotice
                plain
                icon={Film}
                title={t('No items here')}
                text={
                  status?.settings?.syncWatchlist === false
                    ? t('Switch on “Sync watchlist” in Settings to see your {name} lists here.', { name })
                    : t('Nothing in this view yet. Long-press any card to open it on {name}.', { name })
                }
              />
            )}
          </View>
        )}
        <Pressable
          role="link"
          aria-label={accessibleLabel(libraryCredit.text, t('Open {name}', { name }))}
          onPress={() => openTrackerPage(libraryCredit.url)}
          style={styles.credit}
        >
          <TrackerLogo logo={logo} />
          <Text style={styles.creditText}>{libraryCredit.text}</Text>
          <ExternalLink size={13} color={colors.textSecondary} />
        </Pressable>
      </PaneScroll>
    </PullToRefresh>
  );
}

const styles = StyleSheet.create({
  button: { minHeight: 40 },
  notice: { flex: 1, minHeight: 260 },
  credit: { flexDirection: 'row', alignItems: 'center', alignSelf: 'center', gap: 8, maxWidth: '100%', padding: 16 },
  creditText: { flexShrink: 1, color: colors.textSecondary, fontSize: 12 },
});
