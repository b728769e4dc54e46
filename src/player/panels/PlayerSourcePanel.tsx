import { useEffect, useEffectEvent } from 'react';
import { StyleSheet, View } from 'react-native';
import type { AddonStream } from '#/addons/addonTypes';
import { inAppVideoId } from '#/addons/protocol/addonProtocolHelpers';
import { sessionBreadcrumbs } from '#/core/reports/breadcrumbs';
import { reportOperationFailure } from '#/core/reports/telemetry';
import { useStoreWhileVisible } from '#/core/useStoreWhileVisible';
import { t } from '#/i18n/messages';
import { idsForAddons } from '#/library/episodes/animeRefs';
import { onAppStateChange } from '#/platform/device/appState';
import { classifyStreamSource } from '#/playback/session/streamKinds';
import { playVideoSiteId } from '#/playback/trailers/trailerLauncher';
import { AddonChips } from '#/sources/list/AddonChips';
import { NoResultsBlock } from '#/sources/list/EmptyStates';
import { SourceList } from '#/sources/list/SourceList';
import { P2pConnectingOverlay } from '#/sources/p2p/P2pConnectingOverlay';
import { useP2pPick } from '#/sources/p2p/useP2pPick';
import { reportUnplayablePick } from '#/sources/playAttempts';
import { type ScanEnd, scanEndMessage } from '#/sources/search/scanRules';
import { hasNewAddon, isListStale, shownRowsOf } from '#/sources/search/sourceScan';
import { useSourceScan } from '#/sources/search/useSourceScan';
import { useDialog } from '#/ui/dialogs/DialogProvider';
import { ExternalLink, TriangleAlert } from '#/ui/icons/icons';
import type { PlayerRouteParams } from '#/ui/navigation/routes';
import { episodeStreamId, playingTitle, routeIdentity } from '../playerRoute';
import type { CurrentSource } from '../playerSource';
import { PlayerSidePanel, SIDE_PANEL_PADDING } from './PlayerSidePanel';
import { playingRowMatcher } from './playingRow';

interface PlayerSourcePanelProps {
  visible: boolean;
  offline: boolean;
  route: PlayerRouteParams;
  current: CurrentSource;
  /** Whether playback is buffering or has failed. */
  isStalled: () => boolean;
  onSelectSource: (stream: AddonStream) => void;
  /** Called when a source opens outside the player. */
  onPlayElsewhere: () => void;
  onClose: () => void;
}

function reportScanEnd({ kind, failures }: ScanEnd, asked: readonly unknown[]): void {
  if (kind === 'found') return;
  const nothing = failures.length >= asked.length ? 'all_failed' : 'no_streams';
  const type = kind === 'error' ? 'resolve_failed' : nothing;
  reportOperationFailure('addon', 'source_panel', { type, code: type });
}

/** Lists other sources for the playing title. Searches when first opened, and again once the list is outdated. */
export function PlayerSourcePanel({
  visible,
  offline,
  route,
  current,
  isStalled,
  onSelectSource,
  onPlayElsewhere,
  onClose,
}: PlayerSourcePanelProps) {
  const { showDialog } = useDialog();
  const pick = useP2pPick();
  const scan = useSourceScan();
  const state = useStoreWhileVisible(scan.store, (scanned) => (visible ? scanned : null));
  const rows = state ? shownRowsOf(state) : [];
  const isPlaying = playingRowMatcher(state?.orderedRows ?? [], current);

  function search(): void {
    const titleId = routeIdentity(route).contentId ?? '';
    const type = route.type || 'movie';
    const names = [route.title, route.episodeTitle];
    const videoId = episodeStreamId(route) ?? titleId;
    // A party's guest may have found the playing source only by this id.
    const videoIds = idsForAddons({ ...route, imdbId: route.trackingImdbId, videoId });
    void scan.start({ titleId, names, type, videoIds, keepsRows: true }, reportScanEnd);
  }

  const searchIfDue = useEffectEvent(() => {
    const last = scan.store.getState();
    const isOutdated = isListStale(last, Date.now()) || hasNewAddon(last);
    if (!last.queriedIds?.length || isOutdated || (last.end?.kind === 'offline' && !offline)) search();
  });
  const hasAddons = Boolean(state?.streamAddons.length);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a first add-on or a restored connection must start a search
  useEffect(() => {
    if (!visible) return undefined;
    searchIfDue();
    return onAppStateChange((state) => {
      if (state === 'active') searchIfDue();
    });
  }, [visible, hasAddons, offline]);

  // A torrent that is still being prepared must not start once the viewer has closed the panel.
  useEffect(() => (visible ? pick.cancel : undefined), [visible, pick]);

  const refuse = () =>
    showDialog({ title: t('Cannot play this source'), message: t('Try another source.'), icon: TriangleAlert });

  async function choose(stream: AddonStream, index: number): Promise<void> {
    pick.cancel();
    const play = (playable: AddonStream) => {
      sessionBreadcrumbs.sourceChosen(index, rows.length);
      onClose();
      onSelectSource(playable);
    };
    const kind = classifyStreamSource(stream);
    if (kind === 'magnet') {
      const prepared = await pick.prepare(stream);
      if (prepared.kind === 'play') play(prepared.stream);
      else if (prepared.kind === 'refused' || prepared.kind === 'not-p2p') {
        sessionBreadcrumbs.unplayableSource('needs_debrid');
        reportUnplayablePick('player');
        refuse();
      }
    } else if (kind === 'external') {
      const videoId = inAppVideoId(stream);
      if (!videoId)
        showDialog({
          title: t('Opens outside Kinzo'),
          message: t(
            'This source plays in another app. Pick it from the source list before playback to open it there.',
          ),
          icon: ExternalLink,
        });
      else {
        onPlayElsewhere();
        if (!(await playVideoSiteId(videoId).catch(() => false))) refuse();
      }
    } else play(stream);
  }

  const message = state?.end?.kind === 'error' ? t('Could not load sources.') : scanEndMessage(state?.end ?? null);
  return (
    <>
      <PlayerSidePanel visible={visible} onClose={onClose} title={t('Change source')} subtitle={playingTitle(route)}>
        <View style={styles.body}>
          <AddonChips scan={scan} variant="panel" style={styles.chips} />
          <SourceList
            scan={scan}
            variant="panel"
            rows={rows}
            rowProps={(stream, index) => ({
              isCurrent: isPlaying(stream),
              currentLabel: t('Playing'),
              // If playback has stalled, choosing the current source again may help: a torrent gets other peers, and a
              // new search may have found a fresh link.
              onPress: (_, isCurrent) => (isCurrent && !isStalled() ? onClose() : void choose(stream, index)),
            })}
            emptyBlock={message ? <NoResultsBlock compact message={message} onRetry={search} /> : null}
          />
        </View>
      </PlayerSidePanel>
      <P2pConnectingOverlay pick={pick} onCancel={pick.cancel} />
    </>
  );
}

const styles = StyleSheet.create({
  // Cancels the panel's padding, since the list has its own margins.
  body: { flex: 1, marginHorizontal: -SIDE_PANEL_PADDING, marginBottom: -SIDE_PANEL_PADDING },
  chips: { marginBottom: 6 },
});
