import { createStore } from 'zustand/vanilla';
import type { AddonMeta, AddonStream } from '#/addons/addonTypes';
import type { NetworkState } from '#/core/network';
import type { PlaybackErrorReport } from '#/core/reports/telemetryTypes';
import { DEFAULT_SETTINGS, type VideoPlayerEngine } from '#/core/settings/profileSettings';
import type { HistoryItem } from '#/library/history/historyItem';
import type { VideoEvents, VideoFailure } from '#/platform/video/videoView';
import type { EngineServices } from '#/playback/engine/engineContext';
import { createPlayerEngine } from '#/playback/engine/playerEngine';
import type { EngineViewHandlers, PlayerEngineInput } from '#/playback/engineTypes';
import type { PlayerErrorKind, SourceInfo } from '#/playback/failures/playerErrors';
import { buildPlayerSession, type EngineName, type PlayerSourceParams } from '#/playback/session/playerSession';
import type { TrackState } from '#/subtitles/trackTypes';
import { createSimulatedTime } from '../simulation/simulatedTime';

export const FILM_URL = 'https://host.test/film.mkv?ticket=1';
export const FILM_S = 5400;
const REPORT_MS = 250;

const VIEWERS_PICK: SourceInfo = {
  autoSwitch: true,
  appPick: false,
  isLocal: false,
  fromMediaServer: false,
  inParty: false,
  canFindAgain: false,
  failedBefore: 0,
};
export const PARTY_PICK: SourceInfo = { ...VIEWERS_PICK, inParty: true };
export const FOURTH_PICK_OF_APP: SourceInfo = { ...VIEWERS_PICK, appPick: true, failedBefore: 3 };

export const statusFailure = (status: number): VideoFailure => ({
  errorCode: 'ERROR_CODE_IO_BAD_HTTP_STATUS',
  errorString: `HTTP error ${status}`,
  causeMessage: `Response code: ${status}`,
});
export const CONNECTION_LOST: VideoFailure = {
  errorCode: 'ERROR_CODE_IO_NETWORK_CONNECTION_FAILED',
  errorString: 'lost',
};
export const NO_DECODER: VideoFailure = { errorCode: 'ERROR_CODE_DECODING_FAILED', errorString: 'No audio/ac3' };

export const sessionOf = (source: Partial<PlayerSourceParams> = {}, videoPlayerEngine: VideoPlayerEngine = 'auto') =>
  buildPlayerSession({ uri: FILM_URL, addonId: 'addon', ...source }, { videoPlayerEngine });

/** How the film's host responds: with data, not at all, or with an error. */
type Host = (opened: { uri: string; engine: EngineName }) => 'plays' | 'silent' | VideoFailure;

/**
 * A player engine with a scripted view, a simulated clock, and a record of its side effects. Like real views, the
 * scripted one keeps reporting while it buffers, and stops after an error.
 */
export function scriptedPlayback(
  first: Partial<PlayerEngineInput> = {},
  host: Host = () => 'plays',
  /** Services of a simulated device, which replace the default ones. */
  given: Partial<Pick<EngineServices, 'clock' | 'library' | 'isLibraryLoading'>> = {},
) {
  const time = createSimulatedTime(Date.parse('2026-01-01'));
  const clock = given.clock ?? time.clock;
  const startedAt = clock.now();
  const seconds = () => (clock.now() - startedAt) / 1000;
  const world = {
    host,
    clockAheadMs: 0,
    /** Undefined for live streams. */
    duration: FILM_S as number | undefined,
    streams: async (): Promise<AddonStream[]> => [],
    series: async (): Promise<AddonMeta | null> => null,
    isSignedOut: false,
    diagnosis: null as PlayerErrorKind | null,
    profileId: 'profile',
    opened: [] as { at: number; uri: string; engine: EngineName; from: number }[],
    seeks: [] as number[],
    saves: [] as (HistoryItem & { reason: string | undefined; isPushed: boolean })[],
    /** The history entry as changed by another device. */
    rowOfOther: undefined as HistoryItem | undefined,
    /** Library calls that add, mark or forget a title, each as a name and arguments. */
    library: [] as unknown[][],
    nowPlaying: [] as number[],
    links: [] as string[],
    streamQueries: 0,
    reports: [] as PlaybackErrorReport[],
    starts: [] as string[],
    screenHolds: 0,
  };
  let emitNetwork = (_state: NetworkState) => {};
  let emitCompanion = (_isInReach: boolean) => {};
  let emitAppState = (_state: string) => {};
  const ignore = () => {};
  const tracks = createStore(() => ({}) as TrackState);

  const services: EngineServices = {
    clock: { ...clock, now: () => clock.now() + world.clockAheadMs },
    monotonicNow: clock.now,
    library: {
      getProgress: () => world.rowOfOther ?? world.saves.at(-1),
      updateProgress(row, skipPush, reason) {
        world.saves.push({ ...row, reason, isPushed: !skipPush });
        world.rowOfOther = undefined;
      },
      reportNowPlaying: (_row, position) => void world.nowPlaying.push(position),
      removeFromHistory: (id) => void world.library.push(['forget', id]),
      isInLibrary: () => false,
      addToLibrary: ({ imdbId, poster }, options) => void world.library.push(['add', imdbId, poster, options]),
      markItemWatched: (id) => void world.library.push(['watched', id]),
    },
    isLibraryLoading: () => false,
    activeProfileId: () => world.profileId,
    createTrackSession: () => ({
      store: tracks,
      open: () => ignore,
      setInput: ignore,
      setPlayback: ignore,
      send: ignore,
      savedChoices: () => ({ subtitleId: 'off' }),
      handlers: { onAudioTracks: ignore, onTextTracks: ignore, onTimedText: ignore, onSubtitleCueTimes: ignore },
    }),
    queryStreams() {
      world.streamQueries += 1;
      return world.streams();
    },
    getSeries: () => world.series(),
    diagnose: async () => world.diagnosis,
    isServerSignedOut: () => world.isSignedOut,
    saveCachedLink: (_profile, _id, _season, _episode, { url }) => void world.links.push(url),
    consumeRewatchIntent: () => false,
    reportPlaybackError: (report) => void world.reports.push(report),
    reportPlaybackStarted: (engine) => void world.starts.push(engine),
    watchNetwork(listener) {
      emitNetwork = listener;
      return ignore;
    },
    watchCompanion(listener) {
      emitCompanion = listener;
      return ignore;
    },
    onAppStateChange(listener) {
      emitAppState = listener;
      return ignore;
    },
    holdKeepAwake() {
      world.screenHolds += 1;
      return () => void world.screenHolds--;
    },
    log: ignore,
    ...given,
  };

  let input: PlayerEngineInput = {
    session: sessionOf(),
    settings: DEFAULT_SETTINGS,
    imdbId: 'tt0000001',
    type: 'movie',
    sourceInfo: VIEWERS_PICK,
    ...first,
  };
  const { player, setInput, open } = createPlayerEngine(input, services);
  const state = player.store.getState;
  const emit = <Name extends keyof EngineViewHandlers>(name: Name, nativeEvent: VideoEvents[Name]) =>
    player.view.handlers[name]({ nativeEvent } as never);
  let view = { key: '', position: 0, isLoaded: false, isWaiting: false, isOver: false };

  function report(): void {
    const { source, activeEngine: engine, paused } = state();
    const key = `${engine} ${source.uri} ${source.reconnect}`;
    if (key !== view.key) {
      view = { key, position: source.startPositionSeconds ?? 0, isLoaded: false, isWaiting: true, isOver: false };
      world.opened.push({ at: Math.floor(seconds()), uri: source.uri, engine, from: view.position });
      emit('onBuffer', { isBuffering: true });
    }
    if (view.isOver) return;
    const result = world.host({ uri: source.uri, engine });
    if (typeof result === 'object') {
      view.isOver = true;
      emit('onError', { error: result });
      return;
    }
    const { duration } = world;
    if (view.isWaiting !== (result === 'silent')) {
      view.isWaiting = !view.isWaiting;
      emit('onBuffer', { isBuffering: view.isWaiting });
    }
    if (!view.isLoaded) {
      if (view.isWaiting) return;
      view.isLoaded = true;
      emit('onLoad', { duration, currentTime: view.position, naturalSize: { width: 1280, height: 720 } });
    } else if (!view.isWaiting && !paused) {
      view.position = Math.min(view.position + REPORT_MS / 1000, duration ?? Number.POSITIVE_INFINITY);
    }
    emit('onProgress', { currentTime: view.position, playableDuration: view.position, hasRenderedFrame: true });
    if (view.position === duration && !state().ended) emit('onEnd', {});
  }

  let stopView = ignore;
  function runView(): void {
    stopView = clock.after(REPORT_MS, () => {
      runView();
      report();
    });
  }
  player.view.attach({
    command(name, [target]) {
      if (name !== 'seek' || view.isOver) return;
      view.position = target as number;
      world.seeks.push(view.position);
      emit('onSeek', { seekTime: view.position });
    },
  });
  const closeEngine = open();
  runView();

  return {
    ...player,
    world,
    state,
    /** Selected subtitles and audio. */
    tracks,
    emit,
    pass: (span: number) => time.pass(span * 1000),
    sleep: (span: number) => time.sleep(span * 1000),
    setInput(changes: Partial<PlayerEngineInput>) {
      input = { ...input, ...changes };
      setInput(input);
    },
    setNetwork: (isConnected: boolean, isWifi = true) => emitNetwork({ isConnected, isWifi }),
    setCompanion: (isInReach: boolean) => emitCompanion(isInReach),
    goToBackground: () => emitAppState('background'),
    close() {
      stopView();
      closeEngine();
    },
  };
}
