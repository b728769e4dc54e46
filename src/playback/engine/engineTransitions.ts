import { type LiveObservation, liveVerdict, nextLiveBehindSec } from '#/addons/streams/liveSource';
import { isBroadcastType, isMovieOrSeriesType } from '#/addons/titles/titleTypes';
import { isPlaceholderLength, playedLength } from '#/library/history/historyProgressRules';
import type { VideoEvents, VideoSource } from '#/platform/video/videoView';
import type { PlayerEngineInput } from '../engineTypes';
import type { WatchdogSnapshot } from '../failures/playbackWatchdog';
import { NO_RECOVERY, type Recovery } from '../failures/recovery';
import { initialResumeGuard, resumeGuardAfterProgress } from '../progress/resumeRules';
import { minTitleDuration } from '../progress/titleDuration';
import type { EngineName, PrimaryStream, StreamLink } from '../session/playerSession';
import { DEFAULT_HEADERS, mergeHeaders } from '../session/streamHeaders';
import { getVideoContentType } from '../session/streamKinds';
import { type EngineState, initialSourceState, NEW_ATTEMPT, type StateChanges } from './engineState';

/** The current time on the wall clock and on the monotonic clock, in milliseconds. */
export interface Moment {
  wall: number;
  monotonic: number;
}

/** A film counts as started once it is beyond this position. */
const START_S = 0.25;
/** Lower positions aren't worth restoring. */
const RESUMABLE_S = 1;
/**
 * A film this close to its end counts as ended. After a seek to the end while paused, the view stops slightly before it
 * and sends no end event.
 */
export const AT_END_S = 1.5;
/**
 * After a seek, a film can count as finished only once it has played for this long. A seek over a shorter distance
 * doesn't restart the wait.
 */
export const SETTLING_S = 10;
const RECEIVING_MS = 3000;
const MAX_EXTRAPOLATION_MS = 1000;

export const isLive = (state: EngineState): boolean => state.liveVerdict === 'live';
/** Whether the file is far too short for the title. Its progress doesn't count, and no episode follows it. */
export const isClip = ({ duration, lengthFloor }: EngineState): boolean => isPlaceholderLength(duration, lengthFloor);
export const hasStarted = (state: EngineState): boolean => state.loaded || state.frameShown;
export const isFileUrl = (url: string): boolean => url.startsWith('file://');
export const isBeforeStart = (state: EngineState): boolean => !state.loaded && state.time <= START_S;
export const effectiveRate = ({ playbackRate, syncRate }: Pick<EngineState, 'playbackRate' | 'syncRate'>): number =>
  (playbackRate > 0 ? playbackRate : 1) * syncRate;

/** True while playing or buffering, false when paused, ended or failed. */
export const isRunning = ({ paused, ended, error }: Pick<EngineState, 'paused' | 'ended' | 'error'>): boolean =>
  !paused && !ended && !error;

/** The source's own link, or the fresh one that replaced it. */
export const playingLink = ({ freshLink }: EngineState, stream: PrimaryStream): StreamLink =>
  freshLink?.forUrl === stream.url ? freshLink : stream;

export const playingUrl = (state: EngineState, stream: PrimaryStream): string => playingLink(state, stream).url;

/** A downloaded file needs no network. */
export const isOnline = ({ network, hasCompanion }: EngineState, { url }: PrimaryStream): boolean =>
  hasCompanion && (network.isConnected || isFileUrl(url));

export function videoSource(state: EngineState, input: PlayerEngineInput): VideoSource {
  const { session, mediaServer, type } = input;
  const { primary } = session;
  const { url: uri, headers } = playingLink(state, primary);
  return {
    uri,
    headers: mergeHeaders(DEFAULT_HEADERS, headers),
    // An add-on's headers are for all hosts of a stream. A media server's headers contain credentials, so only its own
    // host gets them.
    sharesHeaders: !mediaServer,
    hasNoCaptions: mediaServer?.method === 'transcode' && !mediaServer.mayHaveCaptions,
    isListedAsFilm: isMovieOrSeriesType(type),
    isListedAsChannel: isBroadcastType(type),
    minSeconds: minTitleDuration(input),
    responseHeaders: primary.responseHeaders,
    type: getVideoContentType(primary.url, primary.videoType),
    startPositionSeconds: state.openAt,
    reconnect: state.reconnect,
  };
}

export function livePosition(state: EngineState, monotonic: number): number {
  const { position, at } = state.tick;
  if (at === 0) return state.time;
  if (!isRunning(state) || state.buffering) return position;
  return position + (Math.min(Math.max(0, monotonic - at), MAX_EXTRAPOLATION_MS) / 1000) * effectiveRate(state);
}

export function watchdogSnapshot(state: EngineState, stream: PrimaryStream, now: Moment): WatchdogSnapshot {
  const { time, duration, lastBytesAt } = state;
  const isAtEnd = duration > 0 && !isLive(state) && time >= duration - AT_END_S;
  return {
    now: now.monotonic,
    position: time,
    started: hasStarted(state),
    live: isLive(state),
    wantsPlayback: isRunning(state) && !isAtEnd,
    online: isOnline(state, stream),
    buffered: state.bufferedTime,
    receiving: state.activeEngine === 'mpv' && lastBytesAt !== undefined && now.wall - lastBytesAt < RECEIVING_MS,
    stalled: state.buffering,
  };
}

export const forNewSource = (input: PlayerEngineInput, now: Moment): StateChanges => ({
  ...initialSourceState(input, now.wall),
  ...NEW_ATTEMPT,
  resumeGuard: initialResumeGuard(input.resumeTime),
  switchCoverHeld: false,
});

/** Where the film continues in another view. `pendingResume` is kept during a clip, whose positions aren't the film's. */
const filmPosition = ({ pendingResume, time }: EngineState): number => pendingResume ?? time;

/** The new view opens at the old one's position. */
export const forEngineSwitch = (state: EngineState, activeEngine: EngineName): StateChanges => ({
  ...NEW_ATTEMPT,
  activeEngine,
  aspectMode: 'fit',
  switchCoverHeld: true,
  recovery: { ...NO_RECOVERY, firstEngineReport: state.recovery.firstEngineReport },
  ...(state.time > RESUMABLE_S &&
    !isLive(state) && { openAt: filmPosition(state), pendingResume: filmPosition(state) }),
});

/** Makes the view reopen the source at its current position, or at its start position if it hasn't moved yet. */
export const forReconnect = (state: EngineState): StateChanges => ({
  reconnect: (state.reconnect ?? 0) + 1,
  ...((state.time > RESUMABLE_S || state.loaded) && { openAt: isLive(state) ? undefined : filmPosition(state) }),
  ended: false,
  buffering: true,
  receiving: false,
});

/** Decides whether the source is live. Once that is known, it doesn't change. */
const withLiveVerdict = (state: EngineState, observation: LiveObservation): StateChanges =>
  state.liveVerdict === 'unknown' ? { liveVerdict: liveVerdict(observation) } : {};

/** Loading doesn't end a reconnect. The watchdog does, once the film plays. */
const recoveryAfterLoad = (recovery: Recovery): Recovery =>
  recovery.state === 'reconnecting' ? { ...recovery, firstEngineReport: null } : NO_RECOVERY;

export function afterLoad(state: EngineState, event: VideoEvents['onLoad'], now: Moment): StateChanges {
  const { duration: length = 0 } = event;
  // A reopened link may lead to a clip by now, such as "Limit reached".
  const lengthFloor = Math.max(state.lengthFloor, playedLength(state.openAt ?? 0, state.duration));
  const isReplaced = length < state.duration && isPlaceholderLength(length, lengthFloor);
  const duration = isReplaced ? length : Math.max(state.duration, length);
  const firstPosition = state.firstPosition ?? event.currentTime;
  return {
    loaded: true,
    duration,
    ...(isReplaced && { lengthFloor, pendingResume: state.pendingSeek ?? state.openAt, pendingSeek: undefined }),
    firstPosition,
    timeToLoadMs: state.timeToLoadMs ?? now.wall - state.startedAt,
    height: event.naturalSize.height || state.height,
    nowPlayingDue: true,
    rebuffers: 0,
    // A live source opens at its live edge.
    liveBehindSec: 0,
    buffering: false,
    error: null,
    recovery: recoveryAfterLoad(state.recovery),
    ...withLiveVerdict(state, {
      engineReportsLive: event.isLive,
      durationSec: duration,
      loaded: true,
      playedSec: Math.abs(event.currentTime - firstPosition),
    }),
  };
}

export function afterProgress(state: EngineState, event: VideoEvents['onProgress'], now: Moment): StateChanges {
  const { currentTime: time, dlBps, lastByteAgoMs, hasRenderedFrame } = event;
  const duration = Math.max(state.duration, event.seekableDuration ?? 0);
  // Views report progress while buffering too, so buffering ends only when the position has moved.
  const isWaiting = state.bufferingSince !== undefined && (time <= state.time || !state.loaded);
  return {
    dataSeen: true,
    time,
    tick: { position: time, at: now.monotonic },
    duration,
    bufferedTime: Math.min(Math.max(time, event.playableDuration), duration || Number.POSITIVE_INFINITY),
    resumeGuard: resumeGuardAfterProgress(state.resumeGuard, time),
    ...((dlBps ?? lastByteAgoMs) !== undefined && { download: { dlBps, lastByteAgoMs, at: now.wall } }),
    firstByteMs: state.firstByteMs ?? event.firstByteMs,
    hasRenderedFrame,
    frameShown: state.frameShown || hasRenderedFrame,
    switchCoverHeld: state.switchCoverHeld && !hasRenderedFrame,
    buffering: isWaiting || (!state.loaded && time <= START_S),
    ...withLiveVerdict(state, {
      engineReportsLive: event.isLive,
      durationSec: duration,
      loaded: state.loaded,
      playedSec: Math.abs(time - (state.firstPosition ?? time)),
    }),
  };
}

export function afterBuffer(state: EngineState, isBuffering: boolean, now: Moment): StateChanges {
  if (!isBuffering) return { buffering: false, bufferingSince: undefined, seeking: false };
  return {
    buffering: true,
    bufferingSince: state.bufferingSince ?? now.wall,
    rebuffers: state.rebuffers + (state.loaded && !state.paused ? 1 : 0),
  };
}

/** Applied when a seek is requested. `afterSeek` follows once the view reports it. */
export function forSeek(state: EngineState, time: number, now: Moment, isSettled: boolean): StateChanges {
  const jump = time - state.time;
  const endCountsFrom = Math.abs(jump) > SETTLING_S ? time + SETTLING_S : state.endCountsFrom + jump;
  return {
    time,
    tick: { position: time, at: now.monotonic },
    pendingSeek: time,
    endCountsFrom: isSettled ? time : endCountsFrom,
    // The seek replaces a pending resume. `afterSeek` keeps it, since an opening view also reports seeks of its own.
    pendingResume: undefined,
    resumeGuard: undefined,
  };
}

export const afterSeek = (time: number, now: Moment): StateChanges => ({
  time,
  pendingSeek: undefined,
  liveBehindSec: 0,
  lastAutosave: { at: now.wall, position: time },
  ended: false,
  seeking: true,
});

/** Sets `time` to the duration, by which other code detects the end. */
export const afterEnd = (state: EngineState): StateChanges => ({
  ended: true,
  buffering: false,
  bufferingSince: undefined,
  time: Math.max(state.time, state.duration),
});

export function afterBandwidth(bitrate: number, now: Moment): StateChanges {
  const bandwidthKbps = Math.round(bitrate / 1000);
  return {
    bandwidthKbps,
    receiving: bandwidthKbps > 0,
    ...(bandwidthKbps > 0 && { dataSeen: true, lastBytesAt: now.wall }),
  };
}

/** While paused or buffering, the player falls further behind a live stream. */
export const afterLiveSecond = (
  { liveBehindSec, paused, buffering }: EngineState,
  elapsedSec: number,
): StateChanges => ({
  liveBehindSec: nextLiveBehindSec(liveBehindSec, !paused && !buffering, elapsedSec),
});
