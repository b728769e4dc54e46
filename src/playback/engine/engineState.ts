import type { LiveVerdict } from '#/addons/streams/liveSource';
import { ASSUMED_NETWORK, type NetworkState } from '#/core/network';
import type { PlayerEngineInput, PlayerError, ProgressTick } from '../engineTypes';
import type { LinkRefreshTrail } from '../failures/linkRefresh';
import { NO_RECOVERY, type Recovery } from '../failures/recovery';
import { initialResumeGuard, resumeTargetForSource } from '../progress/resumeRules';
import type { ContentTypeClass } from '../reports/failureTokens';
import type { FileChapter } from '../segments/chapterTitles';
import type { EngineName, StreamLink } from '../session/playerSession';
import type { AspectMode } from '../view/aspectModes';

/** Kept while the player is open. Positions and lengths are in seconds, timestamps in milliseconds. */
interface ScreenState {
  activeEngine: EngineName;
  mpvTried: boolean;
  paused: boolean;
  playbackRate: number;
  syncRate: number;
  aspectMode: AspectMode;
  switchCoverHeld: boolean;
  network: NetworkState;
  hasCompanion: boolean;
  /** Replaces the expired link `forUrl`, also when the viewer returns to that source. */
  freshLink: (StreamLink & { forUrl: string }) | null;
  resumeGuard: number | undefined;
  /** The title's minimum length, 0 if unknown. A much shorter file isn't the title, so its progress isn't saved. */
  lengthFloor: number;
  nowPlayingDue: boolean;
  /** Undefined until the title's id is known. */
  isRewatch: boolean | undefined;
}

/** Reset for every source. */
interface SourceState {
  startedAt: number;
  /** Position at which the view opens the source. */
  openAt: number | undefined;
  /** Incremented to make the view reopen the source. */
  reconnect: number | undefined;
  time: number;
  tick: ProgressTick;
  /** Decreases only if a clip replaces the film. */
  duration: number;
  chapters: readonly FileChapter[] | null;
  liveVerdict: LiveVerdict;
  firstPosition: number | undefined;
  liveBehindSec: number;
  /** Position to seek to after the next load. */
  pendingResume: number | undefined;
  /** Target of a seek that the view hasn't reported yet. Sent again after loading: an opening view may miss it. */
  pendingSeek: number | undefined;
  /** After a seek or resume, the film can't count as finished until it has played up to this position. */
  endCountsFrom: number;
  switchSaveDue: boolean;
  lastAutosave: { at: number; position: number | undefined };
  autosaves: number;
  refreshTrail: LinkRefreshTrail;
  recovery: Recovery;
  contentClass: ContentTypeClass | undefined;
  /** Whether data arrived since the last start-up check. */
  dataSeen: boolean;
  /** Like the next four fields, measured for the playback reports. */
  timeToLoadMs: number | undefined;
  firstByteMs: number | undefined;
  decoderInitMs: number | undefined;
  height: number | undefined;
  bandwidthKbps: number | undefined;
  receiving: boolean;
  download: { dlBps: number | undefined; lastByteAgoMs: number | undefined; at: number } | null;
}

/** Reset for every source and every change of engine. */
interface AttemptState {
  loaded: boolean;
  frameShown: boolean;
  hasRenderedFrame: boolean;
  /** Also true during a reconnect or while a fresh link is requested. */
  buffering: boolean;
  /** When the view reported that buffering started. Undefined once it has ended. */
  bufferingSince: number | undefined;
  seeking: boolean;
  bufferedTime: number;
  rebuffers: number;
  lastBytesAt: number | undefined;
  ended: boolean;
  /** Set once recovery has failed. */
  error: PlayerError | null;
}

export type EngineState = Readonly<ScreenState & SourceState & AttemptState>;
export type StateChanges = Partial<EngineState>;

export const NEW_ATTEMPT: AttemptState = {
  loaded: false,
  frameShown: false,
  hasRenderedFrame: true,
  buffering: true,
  bufferingSince: undefined,
  seeking: false,
  bufferedTime: 0,
  rebuffers: 0,
  lastBytesAt: undefined,
  ended: false,
  error: null,
};

export const initialSourceState = (input: PlayerEngineInput, now: number): SourceState => ({
  startedAt: now,
  // A media server would first convert the beginning of the film, and then start again at the position.
  openAt: input.mediaServer?.method === 'transcode' ? resumeTargetForSource(input.resumeTime, 0) : undefined,
  reconnect: undefined,
  time: 0,
  tick: { position: 0, at: 0 },
  duration: 0,
  chapters: null,
  liveVerdict: 'unknown',
  firstPosition: undefined,
  liveBehindSec: 0,
  pendingResume: input.resumeTime,
  pendingSeek: undefined,
  endCountsFrom: 0,
  switchSaveDue: input.sourceSwitchSave === true,
  lastAutosave: { at: 0, position: undefined },
  autosaves: 0,
  refreshTrail: 'none',
  recovery: NO_RECOVERY,
  contentClass: undefined,
  dataSeen: false,
  timeToLoadMs: undefined,
  firstByteMs: undefined,
  decoderInitMs: undefined,
  height: undefined,
  bandwidthKbps: undefined,
  receiving: false,
  download: null,
});

export const initialState = (input: PlayerEngineInput, now: number): EngineState => ({
  activeEngine: input.session.preferredEngine,
  mpvTried: input.session.preferredEngine === 'mpv',
  paused: false,
  playbackRate: 1,
  syncRate: 1,
  aspectMode: 'fit',
  switchCoverHeld: false,
  network: ASSUMED_NETWORK,
  hasCompanion: true,
  freshLink: null,
  resumeGuard: initialResumeGuard(input.resumeTime),
  lengthFloor: 0,
  nowPlayingDue: true,
  isRewatch: undefined,
  ...initialSourceState(input, now),
  ...NEW_ATTEMPT,
  // A replacement source resumes only after loading, since it may be shorter than the previous one.
  openAt: input.sourceSwitchSave ? undefined : resumeTargetForSource(input.resumeTime, 0),
});
