import type { LiveVerdict } from '#/addons/streams/liveSource';
import { ASSUMED_NETWORK, type NetworkState } from '#/core/network';
import type { PlaybackErrorReport } from '#/core/reports/telemetryTypes';
import type { VideoFailure } from '#/platform/video/videoView';
import type { PlayerEngineInput, PlayerError, ProgressTick } from '../engineTypes';
import type { LinkRefreshTrail } from '../failures/linkRefresh';
import { initialResumeGuard, resumeTargetForSource } from '../progress/resumeRules';
import type { ContentTypeClass } from '../reports/failureTokens';
import type { FileChapter } from '../segments/chapterTitles';
import type { EngineName } from '../session/playerSession';
import type { AspectMode } from '../view/aspectModes';

/** Lives as long as the player is open. Positions are seconds; times of day and spans are milliseconds. */
interface ScreenCells {
  activeEngine: EngineName;
  mpvTried: boolean;
  paused: boolean;
  playbackRate: number;
  syncRate: number;
  aspectMode: AspectMode;
  switchCoverHeld: boolean;
  network: NetworkState;
  /** Found for an address that had run out; it serves again should the viewer come back to that source. */
  freshLink: { forUrl: string; url: string } | null;
  resumeGuard: number | undefined;
  /** The least that the title must last; 0 when nobody knows. */
  lengthFloor: number;
  /** Once past the watched point, going back does not make the title unwatched. */
  finishedReached: boolean;
  /** From this time on the title may be marked as finished: never again once it is, later after a failed try. */
  finishMarkFrom: number;
  nowPlayingDue: boolean;
  /** Unknown until the title's id is. */
  isRewatch: boolean | undefined;
  /** The first engine's failure, while the second one is being tried. */
  pendingFailover: PlaybackErrorReport | null;
}

/** Begins anew with every source. */
interface SourceCells {
  startedAt: number;
  /** Where the view opens the source. */
  openAt: number | undefined;
  /** Grows by one each time that the view must open it again. */
  reconnect: number | undefined;
  time: number;
  tick: ProgressTick;
  /** Never shrinks. */
  duration: number;
  chapters: readonly FileChapter[] | null;
  liveVerdict: LiveVerdict;
  firstPosition: number | undefined;
  liveBehindSec: number;
  endReached: boolean;
  /** To be reached after the next load. */
  pendingResume: number | undefined;
  switchSaveDue: boolean;
  lastAutosave: { at: number; position: number | undefined };
  autosaves: number;
  refreshTrail: LinkRefreshTrail;
  startRefreshTried: boolean;
  /** The failure that a refresh before the start answered, until the fresh link loads. */
  startRefreshFrom: string | undefined;
  /** The first error that the watchdog took upon itself. */
  heldError: { error: VideoFailure; telemetryType: string } | null;
  contentClass: ContentTypeClass | undefined;
  /** Data has come since the start-up watch last looked. */
  dataSeen: boolean;
  /** What the reports tell of the source. */
  timeToLoadMs: number | undefined;
  firstByteMs: number | undefined;
  decoderInitMs: number | undefined;
  height: number | undefined;
  bandwidthKbps: number | undefined;
  download: { dlBps: number | undefined; lastByteAgoMs: number | undefined; at: number } | null;
}

/** Begins anew with every source and with every change of engine. */
interface AttemptCells {
  loaded: boolean;
  frameShown: boolean;
  hasRenderedFrame: boolean;
  /** Whatever the viewer is waiting for: data, a reconnect, a fresh link. */
  buffering: boolean;
  /** Since when the view itself says that it waits. */
  bufferingSince: number | undefined;
  seeking: boolean;
  bufferedTime: number;
  rebuffers: number;
  lastBytesAt: number | undefined;
  /** An error is being dealt with, and the view's further ones are only its echoes. */
  errorTaken: boolean;
  /** The final one. */
  error: PlayerError | null;
}

export type EngineCells = Readonly<ScreenCells & SourceCells & AttemptCells>;
export type CellChanges = Partial<EngineCells>;

export const NEW_ATTEMPT: AttemptCells = {
  loaded: false,
  frameShown: false,
  hasRenderedFrame: true,
  buffering: true,
  bufferingSince: undefined,
  seeking: false,
  bufferedTime: 0,
  rebuffers: 0,
  lastBytesAt: undefined,
  errorTaken: false,
  error: null,
};

export const sourceCells = (input: PlayerEngineInput, now: number): SourceCells => ({
  startedAt: now,
  openAt: undefined,
  reconnect: undefined,
  time: 0,
  tick: { position: 0, at: 0 },
  duration: 0,
  chapters: null,
  liveVerdict: 'unknown',
  firstPosition: undefined,
  liveBehindSec: 0,
  endReached: false,
  pendingResume: input.resumeTime,
  switchSaveDue: input.sourceSwitchSave === true,
  lastAutosave: { at: 0, position: undefined },
  autosaves: 0,
  refreshTrail: 'none',
  startRefreshTried: false,
  startRefreshFrom: undefined,
  heldError: null,
  contentClass: undefined,
  dataSeen: false,
  timeToLoadMs: undefined,
  firstByteMs: undefined,
  decoderInitMs: undefined,
  height: undefined,
  bandwidthKbps: undefined,
  download: null,
});

export const firstCells = (input: PlayerEngineInput, now: number): EngineCells => ({
  activeEngine: input.session.preferredEngine,
  mpvTried: input.session.preferredEngine === 'mpv',
  paused: false,
  playbackRate: 1,
  syncRate: 1,
  aspectMode: 'fit',
  switchCoverHeld: false,
  network: ASSUMED_NETWORK,
  freshLink: null,
  resumeGuard: initialResumeGuard(input.resumeTime),
  lengthFloor: 0,
  finishedReached: false,
  finishMarkFrom: 0,
  nowPlayingDue: true,
  isRewatch: undefined,
  pendingFailover: null,
  ...sourceCells(input, now),
  ...NEW_ATTEMPT,
  // A source that replaces another may be shorter, so it seeks only once its length is known.
  openAt: input.sourceSwitchSave ? undefined : resumeTargetForSource(input.resumeTime, 0),
});
