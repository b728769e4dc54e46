import { createStore } from 'zustand';
import type { AddonStream } from '#/addons/addonTypes';
import { createLatestRun } from '#/core/latestRun';
import { attemptBreadcrumbs, sessionBreadcrumbs } from '#/core/reports/breadcrumbs';
import type { BackendOnline } from '#/core/requests/backendOnline';
import type { ProfileSettings } from '#/core/settings/profileSettings';
import { omitNullish } from '#/core/values/records';
import { parseTime } from '#/core/values/times';
import { t } from '#/i18n/messages';
import { idsForAddons } from '#/library/episodes/animeRefs';
import { partyStreamId } from '#/library/episodes/partyEpisodes';
import type { HistoryItem } from '#/library/history/historyItem';
import { resumeSecondsFor } from '#/library/history/historyProgressRules';
import type { findServerSources } from '#/mediaservers/play/serverSources';
import type { onAppStateChange } from '#/platform/device/appState';
import type { Unsubscribe } from '#/platform/subscription';
import { noSourceLeftText } from '#/playback/failures/playerErrors';
import { getCachedLink } from '#/playback/linkCache';
import { startTiming } from '#/playback/startTiming';
import type { FailedSources } from '#/ui/navigation/failedSources';
import type { PlayerRouteParams, StreamsRouteParams } from '#/ui/navigation/routes';
import { trackParams } from '#/ui/navigation/trackParams';
import { expectsAutoPick, hasPlayableRow, torrentAfter } from '../autoPicks/autoPicks';
import { needsP2p, nextStep, type ScanReason, type Step, type StepInput } from '../autoPicks/nextStep';
import { bingeGroupFor, rememberBingeGroup } from '../bingeGroups';
import { type OpenStreamServices, openStream } from '../opening/openStream';
import { playerParamsForLink } from '../opening/playerRoute';
import type { P2pService } from '../p2p/p2pService';
import { beginPlayAttempt, endPlayAttempt, playAttemptReachedPlayer, reportUnplayablePick } from '../playAttempts';
import { reportScanEnd } from '../search/scanReports';
import { createServerSearch, NO_SERVER_SEARCH, type ServerSearchState } from '../search/serverSearch';
import { type ReadonlyStore, type SourceScan, shownRowsOf } from '../search/sourceScan';
import {
  continuesPlayback,
  deadLinksOf,
  failedSourceOf,
  isChosenLink,
  isResumeLaunch,
  resumesSavedSource,
  searchKeyOf,
  type TitleIdentity,
  titleIdentity,
} from '../streamsRoute';

/** `resumeTime` is the title's current resume position, which may have changed since the screen was opened. */
type StreamsState = StepInput & ServerSearchState & { resumeTime: number | undefined };

/** The part of the party that this screen uses. `gate.kind` is "arming" while members are loading the film. */
export type PartyScreenStore = ReadonlyStore<{
  /** "film" while the user watches with the party. */
  screen: string;
  gate: { kind: string };
  media: Parameters<typeof partyStreamId>[0] | null;
  emitPresent(present: boolean): void;
}>;

interface StreamsDependencies extends OpenStreamServices {
  scan: SourceScan;
  p2p: Pick<P2pService, 'store' | 'releaseP2pUrl'>;
  cancelP2p(): void;
  settings: ReadonlyStore<{ settings: ProfileSettings }>;
  party: PartyScreenStore;
  profileId(): string | undefined;
  historyRow(title: TitleIdentity): HistoryItem | undefined;
  findServerSources: typeof findServerSources;
  /** The title's downloaded file. Returns null, not a promise, if there is no download. */
  savedFile(params: StreamsRouteParams): Promise<string | undefined> | null;
  backendOnline: Pick<BackendOnline, 'subscribe'>;
  onAppStateChange: typeof onAppStateChange;
  navigation: Record<'push' | 'replace', (route: 'Player', params: PlayerRouteParams) => void> & {
    isFocused(): boolean;
  };
}

interface Choice {
  row: AddonStream;
  /** True if the app opens the row by itself. */
  isAutomatic: boolean;
  /** The viewer chose this source, now or when the title was last played. */
  byViewer?: boolean;
  failedSources?: FailedSources;
}

export const downloadedRow = (filePath: string): AddonStream => ({
  url: filePath,
  addonId: 'local',
  addonName: 'Downloaded',
});

/** The sources screen's logic: collects the state, and runs the step returned by `nextStep` after every change. */
export function createStreamsStore(firstParams: StreamsRouteParams, dependencies: StreamsDependencies) {
  const { scan, p2p, settings, party, navigation } = dependencies;
  const openings = createLatestRun();
  const rowTime = (params: StreamsRouteParams) =>
    parseTime(dependencies.historyRow(titleIdentity(params))?.watchedAt) ?? Date.now();
  /** The history row's `watchedAt` when the parameters were set. A later one means that more has been watched. */
  let watchedBefore = rowTime(firstParams);
  let hasPlayed = false;
  let isSettling = false;

  const readInputs = () => ({
    scan: scan.store.getState(),
    p2p: p2p.store.getState(),
    settings: settings.getState().settings,
    isInParty: party.getState().screen === 'film',
  });
  const store = createStore<StreamsState>(() => ({
    ...readInputs(),
    ...NO_SERVER_SEARCH,
    params: firstParams,
    resumeTime: firstParams.resumeTime,
    bingeGroup: bingeGroupFor(firstParams.id),
    isFocused: true,
    cameOnline: false,
    handledParams: null,
    handledAdvance: null,
    pickStatus: 'open',
    opening: null,
  }));
  const { getState, setState } = store;
  const servers = createServerSearch(dependencies.findServerSources, setState);

  function search(reason: ScanReason): void {
    const { params, scan: last } = getState();
    // A retry repeats the automatic pick only if the list is empty: playback must not start while the viewer reads it.
    const isEmpty = last.orderedRows.length === 0;
    const picksAgain = reason === 'reopen' || ((reason === 'retry' || reason === 'online') && isEmpty);
    beginPlayAttempt(isResumeLaunch(params) ? 'resume' : params.type === 'series' ? 'series' : 'movie');
    if (expectsAutoPick(getState())) {
      startTiming.tap(isResumeLaunch(params) || resumesSavedSource(params) ? 'resume_scan' : 'first_play', Date.now());
    }
    console.log(`[Streams] search start reason=${reason} addons=${last.streamAddons.length}`);
    const { id: titleId, title, episodeTitle, type } = params;
    const videoId = searchKeyOf(params);
    const request = {
      titleId,
      names: [title, episodeTitle],
      type,
      // As in the party's lobby, so that the source that was chosen there is found.
      videoIds: getState().isInParty ? idsForAddons({ ...params, imdbId: params.trackingImdbId, videoId }) : [videoId],
      trace: attemptBreadcrumbs,
    };
    void servers.start(params, getState().settings.audioLanguage, reason !== 'open');
    void scan.start({ ...request, keepsRows: reason === 'refresh' || reason === 'online' }, (end, asked) =>
      reportScanEnd(end, asked, params),
    );
    if (last.streamAddons.length === 0) endPlayAttempt('no_stream_addon');
    // Must run after the old rows are removed, or one of them would be picked.
    setState({ handledParams: params, ...(picksAgain && { pickStatus: 'open' }) });
  }

  function enter(): void {
    const { params, handledParams, scan: last } = getState();
    if (handledParams && last.scanning) endPlayAttempt('cancelled');
    stopOpening();
    setState({ handledParams: params, pickStatus: 'open', opening: null, bingeGroup: bingeGroupFor(params.id) });

    const { imdbId, season, episode } = titleIdentity(params);
    const hints = { savedInfoHash: params.torrentInfoHash, savedFileIdx: params.torrentFileIdx };
    const mayUseLink = continuesPlayback(params) && resumesSavedSource(params);
    const link = mayUseLink && getCachedLink(dependencies.profileId(), imdbId, season, episode, hints);
    if (link && isChosenLink(params, link) && link.url !== failedSourceOf(params)?.failedUrl) {
      beginPlayAttempt('resume');
      playAttemptReachedPlayer();
      setState({ pickStatus: 'made', opening: { isAutomatic: true, reachedPlayer: true } });
      navigation.replace('Player', playerParamsForLink(params, link));
      return;
    }
    search('open');
    // Doesn't wait for the search, which finds nothing while offline.
    if (params.launch?.kind === 'nextEpisode' && !getState().isInParty) void playDownload();
  }

  /** Plays the title's download, if there is one. */
  async function playDownload(): Promise<void> {
    const savedFile = dependencies.savedFile(getState().params);
    if (!savedFile) return;
    const isCurrent = openings.begin();
    setState({ opening: { isAutomatic: true, reachedPlayer: false } });
    const url = await savedFile.catch(() => undefined);
    if (!isCurrent()) return;
    if (!url) return setState({ opening: null });
    setState({ pickStatus: 'made' });
    await open({ row: downloadedRow(url), isAutomatic: true });
  }

  function stopOpening(): void {
    openings.end();
    dependencies.cancelP2p();
  }

  /**
   * Updates the position and the tracks if the title was watched further since the screen was opened. If it was opened
   * to play from the beginning, progress that arrives from another device doesn't change that.
   */
  function withNewestPosition(params: StreamsRouteParams, historyRow: HistoryItem | undefined): StreamsRouteParams {
    const hasWatchedOn = (parseTime(historyRow?.watchedAt) ?? 0) > watchedBefore;
    const isFromStart = !params.resumeTime && !hasPlayed;
    if (!historyRow || !hasWatchedOn || isFromStart) return params;
    return { ...params, ...trackParams(historyRow), resumeTime: resumeSecondsFor(historyRow) };
  }

  async function open(choice: Choice): Promise<void> {
    const { row, isAutomatic, byViewer = false, failedSources } = choice;
    const { params, pickStatus } = getState();
    stopOpening();
    const isCurrent = openings.begin();
    setState({ opening: { isAutomatic, reachedPlayer: false, row } });
    const historyRow = dependencies.historyRow(titleIdentity(params));
    const newest = withNewestPosition(params, historyRow);
    const request = { row, params: newest, settings: getState().settings, historyRow, quiet: !byViewer };
    const outcome = await openStream(request, dependencies);

    if (!isCurrent() || !navigation.isFocused()) {
      if (outcome.kind === 'player') p2p.releaseP2pUrl(outcome.params.uri);
      if (isCurrent()) setState({ opening: null });
      return;
    }
    if (outcome.kind !== 'player') {
      const next = outcome.kind === 'no-sharers' && !byViewer && torrentAfter(row, getState());
      return next ? open({ ...choice, row: next }) : setState({ opening: null });
    }

    const rows = shownRowsOf(getState().scan, getState().serverOptions);
    const index = rows.indexOf(row);
    if (params.type === 'series') rememberBingeGroup(params.id, row.behaviorHints?.bingeGroup);
    playAttemptReachedPlayer();
    console.log(`[Streams] opening the player row=${index + 1}/${rows.length} by=${byViewer ? 'viewer' : 'app'}`);
    hasPlayed = true;
    setState({ opening: { isAutomatic, reachedPlayer: true } });
    navigation.push('Player', {
      ...outcome.params,
      fromAutoResume:
        (resumesSavedSource(params) || continuesPlayback(params)) &&
        pickStatus !== 'saved-source-missing' &&
        pickStatus !== 'saved-source-off',
      ...omitNullish({ failedSources, sourcePick: index < 0 ? undefined : { index, total: rows.length, byViewer } }),
    });
  }

  function carryOut(step: Step): void {
    switch (step.kind) {
      case 'enter':
        enter();
        break;
      case 'search':
        search(step.reason);
        break;
      case 'open':
        setState({ pickStatus: 'made' });
        void open({ ...step, isAutomatic: true });
        break;
      case 'advance':
        setState({ handledParams: getState().params, handledAdvance: step.failed, pickStatus: 'made' });
        if (step.row) void open({ row: step.row, isAutomatic: true, failedSources: step.failed });
        else {
          sessionBreadcrumbs.gaveUp('all-tried');
          dependencies.showNotice({
            title: t('Could not play'),
            message: noSourceLeftText(step.failed.reason),
            mark: 'alert',
          });
        }
        break;
      case 'leave-to-viewer':
        setState({ pickStatus: 'made' });
        break;
      default:
        setState({ pickStatus: step.kind });
        endPlayAttempt('no_match');
        // A party is waiting, so the viewer doesn't have to press "Play offline".
        if (step.kind === 'nothing-to-pick' && getState().isInParty) void playDownload();
    }
  }

  /**
   * Whether the party is waiting for a viewer who has nothing to play. If a source turns up later, the viewer joins the
   * running film. After the start, the viewer counts as present again, so that the next episode waits for this search.
   */
  function holdsUpParty(): boolean {
    const { gate, media } = party.getState();
    const { params, scan, serversPending, opening } = getState();
    const isAwaited = gate.kind === 'arming' && media !== null && partyStreamId(media) === searchKeyOf(params);
    return isAwaited && !scan.scanning && !serversPending && !opening && !hasPlayableRow(getState());
  }

  function settle(): void {
    if (isSettling) return;
    isSettling = true;
    try {
      if (needsP2p(getState())) {
        endPlayAttempt('needs_debrid');
        reportUnplayablePick('all');
      }
      for (let step = nextStep(getState(), Date.now()); step; step = nextStep(getState(), Date.now())) carryOut(step);
      if (getState().isInParty && getState().isFocused) party.getState().emitPresent(!holdsUpParty());
    } finally {
      isSettling = false;
    }
  }

  return {
    store,

    /** Starts reacting to changes. The returned function stops that, and cancels everything pending. */
    connect(): Unsubscribe {
      const ends = [
        ...[scan.store, p2p.store, settings, party].map((source) => source.subscribe(() => setState(readInputs()))),
        store.subscribe(settle),
        dependencies.onAppStateChange((state) => {
          if (state === 'active') settle();
        }),
        dependencies.backendOnline.subscribe(() => {
          // `cameOnline` is reset at once, so that a screen that is covered or busy now doesn't search later.
          setState({ cameOnline: true });
          setState({ cameOnline: false });
        }),
      ];
      setState(readInputs());
      return () => {
        for (const end of ends) end();
        servers.stop();
        stopOpening();
        if (getState().scan.scanning && !getState().opening?.reachedPlayer) endPlayAttempt('cancelled');
      };
    },

    /** Call with the navigator's current route. If the screen regains focus, the player has closed. */
    setRoute(params: StreamsRouteParams, isFocused: boolean): void {
      const last = getState();
      if (params !== last.params) watchedBefore = rowTime(params);
      const isBack = isFocused && last.opening?.reachedPlayer && (!last.isFocused || params !== last.params);
      const { resumeTime } = withNewestPosition(params, dependencies.historyRow(titleIdentity(params)));
      setState({ params, resumeTime, isFocused, ...(isBack && { opening: null }) });
    },

    /**
     * Call when the viewer presses a row or "Play offline". Cancels another row that is still being opened. The same row
     * isn't opened again, since the wait for its server would start anew.
     */
    choose(row: AddonStream): void {
      const { params, opening, pickStatus } = getState();
      if (opening?.reachedPlayer || opening?.row === row) return;
      startTiming.tap('manual_pick', Date.now());
      void open({ row, isAutomatic: false, byViewer: true, failedSources: deadLinksOf(params) });
      if (pickStatus === 'open' || pickStatus === 'nothing-to-pick') setState({ pickStatus: 'viewer-chose' });
    },

    cancelOpening(): void {
      stopOpening();
      setState({ opening: null });
    },

    refresh(): void {
      if (!getState().scan.scanning) search('refresh');
    },

    retry: (): void => search('retry'),
  };
}

export type StreamsStore = ReturnType<typeof createStreamsStore>;
