import { shallow } from 'zustand/shallow';
import { createStore } from 'zustand/vanilla';
import { createLatestRun } from '#/core/latestRun';
import type { NetworkState } from '#/core/network';
import { sessionBreadcrumbs } from '#/core/reports/breadcrumbs';
import { playedLength, runtimeSeconds } from '#/library/history/historyProgressRules';
import type { Unsubscribe } from '#/platform/subscription';
import type { VideoViewHandle } from '#/platform/video/videoView';
import type { TrackInput } from '#/subtitles/trackTypes';
import type { PlayerCommand, PlayerEngine, PlayerEngineInput, PlayerEngineState } from '../engineTypes';
import { createErrorPipeline } from '../failures/errorPipeline';
import { PlaybackWatchdog } from '../failures/playbackWatchdog';
import { NO_RECOVERY } from '../failures/recovery';
import { createProgressSaving } from '../progress/progressSaving';
import { resumeGuardBlocksSave } from '../progress/resumeRules';
import { durationBefore } from '../progress/titleDuration';
import { createPlaybackReports } from '../reports/playbackReports';
import { type EngineName, playbackSourceKey } from '../session/playerSession';
import { type EngineContext, type EngineServices, reportedEngine, type TimerName } from './engineContext';
import { type EngineState, initialState, type StateChanges } from './engineState';
import {
  afterLiveSecond,
  effectiveRate,
  forEngineSwitch,
  forNewSource,
  forReconnect,
  forSeek,
  isClip,
  isLive,
  isOnline,
  isRunning,
  livePosition,
  videoSource,
} from './engineTransitions';
import { createViewHandlers } from './viewHandlers';

const SECOND_MS = 1000;
const MIN_RATE_CHANGE = 0.000_001;
/** State fields that `videoSource` reads. */
const VIEW_SOURCE_FIELDS = ['freshLink', 'openAt', 'reconnect'] as const;

const publicState = (state: EngineState, { session }: PlayerEngineInput) => ({
  activeEngine: state.activeEngine,
  loaded: state.loaded,
  paused: state.paused,
  time: state.time,
  bufferedTime: state.bufferedTime,
  liveBehindSec: state.liveBehindSec,
  duration: state.duration,
  isClip: isClip(state),
  resuming: resumeGuardBlocksSave(state.resumeGuard, state.time),
  hasRenderedFrame: state.hasRenderedFrame,
  offline: !state.network.isConnected || !state.hasCompanion,
  awaitsConnection: !isOnline(state, session.primary),
  switchCoverHeld: state.switchCoverHeld,
  buffering: state.buffering,
  isLive: isLive(state),
  playbackRate: state.playbackRate,
  syncRate: state.syncRate,
  aspectMode: state.aspectMode,
  fileChapters: state.chapters,
  ended: state.ended,
  endCountsFrom: state.endCountsFrom,
  reconnecting: state.recovery.state === 'reconnecting',
  receiving: state.receiving,
  error: state.error,
});

const trackInput = (input: PlayerEngineInput, engine: EngineName): TrackInput => ({
  ...input,
  stream: input.session.primary,
  engine,
});

/**
 * Plays a chosen source in the video view, for one player screen. The screen passes the input and sends commands, the
 * view sends events, and both render the state in `store`.
 */
export function createPlayerEngine(firstInput: PlayerEngineInput, services: EngineServices) {
  const { clock, monotonicNow, log } = services;
  const timers = new Map<TimerName, Unsubscribe>();
  const attempt = createLatestRun();
  let view: VideoViewHandle | null = null;
  let releaseScreen: Unsubscribe | null = null;
  let isOpen = false;

  const firstState = initialState(firstInput, clock.now());
  const tracks = services.createTrackSession(trackInput(firstInput, firstState.activeEngine));
  let source = videoSource(firstState, firstInput);
  const store = createStore<PlayerEngineState>(() => ({
    ...tracks.store.getState(),
    ...publicState(firstState, firstInput),
    source,
  }));

  const engine = {
    services,
    tracks,
    input: firstInput,
    state: firstState,
    watchdog: new PlaybackWatchdog(),
    now: () => ({ wall: clock.now(), monotonic: monotonicNow() }),
    change,
    after(name: TimerName, ms: number, run: () => void) {
      cancel(name);
      if (isOpen) timers.set(name, clock.after(ms, run));
    },
    cancel,
    beginWait: attempt.begin,
    seekView: (time: number) => view?.command('seek', [time]),
    seek: (time: number) => seek({ type: 'seek', time }),
    switchEngine,
  } satisfies EngineContext;
  const progress = createProgressSaving(engine);
  const reports = createPlaybackReports(engine);
  const errors = createErrorPipeline(engine, progress, reports);

  function cancel(...names: TimerName[]): void {
    for (const name of names) timers.get(name)?.();
  }

  function change(changes: StateChanges): void {
    const before = engine.state;
    engine.state = { ...before, ...changes };
    if (VIEW_SOURCE_FIELDS.some((name) => before[name] !== engine.state[name])) followSource();
    const { time, duration, buffering } = engine.state;
    const runs = isRunning(engine.state);
    keepAwake(isOpen && runs);
    tracks.setPlayback({ time, duration, paused: !runs || buffering, rate: effectiveRate(engine.state) });
    publish();
  }

  function followSource(): void {
    const next = videoSource(engine.state, engine.input);
    if (JSON.stringify(next) !== JSON.stringify(source)) source = next;
  }

  function publish(): void {
    const shown = store.getState();
    const next: PlayerEngineState = { ...tracks.store.getState(), ...publicState(engine.state, engine.input), source };
    for (const name in next) {
      if (next[name as keyof typeof next] === shown[name as keyof typeof next]) continue;
      store.setState(next, true);
      return;
    }
  }

  function keepAwake(isWanted: boolean): void {
    if (isWanted === (releaseScreen !== null)) return;
    releaseScreen?.();
    releaseScreen = isWanted ? services.holdKeepAwake() : null;
  }

  /** Called before another view opens. Cancels everything that waits for the previous one. */
  function beginAttempt(changes: StateChanges): void {
    attempt.end();
    cancel('finalError', 'resumeSeek');
    errors.watchStartup();
    change(changes);
    tracks.setInput(trackInput(engine.input, engine.state.activeEngine));
  }

  function switchEngine(name: EngineName, changes?: StateChanges): void {
    beginAttempt({ ...forEngineSwitch(engine.state, name), ...changes });
  }

  /** Switches to the "mpv" engine when a bitmap subtitle is selected, since "exo" can't render those. */
  function followTracks(): void {
    const { selectedSubtitleId, subtitleTracks } = tracks.store.getState();
    const isUndrawn = subtitleTracks.some(({ id, supported }) => id === selectedSubtitleId && !supported);
    if (isUndrawn && !engine.state.mpvTried) switchEngine('mpv', { mpvTried: true });
    else publish();
  }

  /** State that depends on the title's details, which may load after playback has started. */
  function titleChanges(): StateChanges {
    const { imdbId, season, episode, resumeTime, type, catalogRuntime } = engine.input;
    const { lengthFloor, isRewatch } = engine.state;
    const played = resumeTime ? playedLength(resumeTime, durationBefore(engine.input)) : 0;
    // The runtime of a series says little about a single episode.
    const listed = (type === 'movie' && runtimeSeconds(catalogRuntime)) || 0;
    return {
      lengthFloor: Math.max(lengthFloor, played, listed),
      isRewatch: isRewatch ?? (imdbId ? services.consumeRewatchIntent(imdbId, season, episode) : undefined),
    };
  }

  function setInput(input: PlayerEngineInput): void {
    const before = engine.input.session;
    const { primary, preferredEngine } = input.session;
    const isNewSource = playbackSourceKey(primary) !== playbackSourceKey(before.primary);
    // Must run before `input` and the state are replaced, since the report describes the previous source.
    if (isNewSource) reports.onSourceLeft();
    engine.input = input;
    followSource();
    // An engine that took over stays active unless the session's preferred engine changes.
    const isNewEngine = preferredEngine !== before.preferredEngine;
    const engineChanges = isNewEngine && {
      ...(preferredEngine !== engine.state.activeEngine && forEngineSwitch(engine.state, preferredEngine)),
      mpvTried: preferredEngine === 'mpv',
    };
    const changes = { ...titleChanges(), ...engineChanges, ...(isNewSource && forNewSource(input, engine.now())) };
    if (isNewSource) {
      engine.watchdog = new PlaybackWatchdog();
      cancel('seekPush');
      sessionBreadcrumbs.engineChosen(reportedEngine(changes.activeEngine ?? engine.state.activeEngine), 'active');
    }
    if (isNewSource || changes.activeEngine) beginAttempt(changes);
    else {
      change(changes);
      tracks.setInput(trackInput(input, engine.state.activeEngine));
    }
  }

  function seek({ time, exact = false, settled = false }: Extract<PlayerCommand, { type: 'seek' }>): void {
    if (!Number.isFinite(time)) return;
    cancel('resumeSeek');
    progress.beforeSeek();
    change(forSeek(engine.state, time, engine.now(), settled));
    engine.watchdog.onJump(time);
    // Reopens the source if the view ignores seeks: after a failure in the film's last seconds, or the end of a live
    // stream.
    const { ended, recovery } = engine.state;
    if (ended && (recovery.state === 'stopped' || isLive(engine.state)))
      change({ ...forReconnect(engine.state), recovery: NO_RECOVERY });
    else view?.command('seek', exact ? [time, true] : [time]);
  }

  function setPaused(paused: boolean): void {
    if (paused === engine.state.paused) return;
    change({ paused });
    if (paused) progress.onInterrupted('pause');
  }

  function send(command: PlayerCommand): void {
    switch (command.type) {
      case 'play':
      case 'pause':
        setPaused(command.type === 'pause');
        break;
      case 'reconnect':
        errors.reconnect();
        break;
      case 'goLive':
        view?.command('seekToLive', []);
        change({ liveBehindSec: 0, paused: false });
        break;
      case 'seek':
        seek(command);
        break;
      case 'setPlaybackRate':
        change({ playbackRate: command.rate });
        break;
      case 'setSyncRate': {
        const syncRate = Number.isFinite(command.rate) && command.rate > 0 ? command.rate : 1;
        if (Math.abs(syncRate - engine.state.syncRate) >= MIN_RATE_CHANGE) change({ syncRate });
        break;
      }
      case 'setAspectMode':
        change({ aspectMode: command.mode });
        break;
      default:
        tracks.send(command);
    }
  }

  function everySecond(): void {
    const from = monotonicNow();
    engine.after('second', SECOND_MS, () => {
      everySecond();
      progress.onSecond();
      if (isLive(engine.state)) change(afterLiveSecond(engine.state, (monotonicNow() - from) / 1000));
      errors.onSecond();
    });
  }

  function followNetwork(network: NetworkState): void {
    const before = engine.state.network;
    if (shallow(network, before)) return;
    log(`network change online=${before.isConnected}->${network.isConnected} wifi=${before.isWifi}->${network.isWifi}`);
    change({ network });
    errors.onNetworkChange();
  }

  function followCompanion(hasCompanion: boolean): void {
    if (hasCompanion === engine.state.hasCompanion) return;
    log(`the companion ${hasCompanion ? 'answers again' : 'does not answer'}`);
    change({ hasCompanion });
    errors.onNetworkChange();
  }

  /** Starts timers and listeners. The returned function stops them, and reports how playback ended. */
  function open(): Unsubscribe {
    isOpen = true;
    reports.onOpen();
    const ends = [
      tracks.store.subscribe(followTracks),
      tracks.open(),
      services.watchNetwork(followNetwork),
      services.watchCompanion(followCompanion),
      services.onAppStateChange((state) => state === 'background' && progress.onInterrupted('exit')),
    ];
    everySecond();
    errors.watchStartup();
    change(titleChanges());
    return () => {
      reports.onClose();
      isOpen = false;
      attempt.end();
      // The `seekPush` timer keeps running, so that a recent seek still reaches the backend.
      cancel('second', 'startup', 'finalError', 'resumeSeek', 'finishAtEnd');
      keepAwake(false);
      for (const end of ends) end();
    };
  }

  const player: PlayerEngine = {
    store,
    send,
    getPosition: () => engine.state.time,
    getPaused: () => engine.state.paused,
    getLivePosition: () => livePosition(engine.state, monotonicNow()),
    getProgressTick: () => engine.state.tick,
    saveProgressFinal: progress.saveFinal,
    finishAtEnd: progress.finishAtEnd,
    savedChoices: tracks.savedChoices,
    playWithEngine(name) {
      sessionBreadcrumbs.otherEngineChosen(name);
      switchEngine(name);
    },
    view: {
      attach(handle) {
        view = handle;
      },
      handlers: createViewHandlers(engine, { progress, reports, errors, setPaused }),
    },
  };
  return { player, setInput, open };
}
