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
  hasCompanion: boolean;
  /** Found for an address that had run out; it serves again should the viewer come back to that source. */
  freshLink: (StreamLink & { forUrl: string }) | null;
  resumeGuard: number | undefined;
  /** The least that the title must last; 0 when nobody knows. */
  lengthFloor: number;
  nowPlayingDue: boolean;
  /** Unknown until the title's id is. */
  isRewatch: boolean | undefined;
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
  /** To be reached after the next load. */
  pendingResume: number | undefined;
  /** A seek that the view has not reported yet. One that is opening may never hear of it. */
  pendingSeek: number | undefined;
  /** From here on the film has played for a while since the last seek or resume. */
  settledFrom: number;
  switchSaveDue: boolean;
  lastAutosave: { at: number; position: number | undefined };
  autosaves: number;
  refreshTrail: LinkRefreshTrail;
  recovery: Recovery;
  contentClass: ContentTypeClass | undefined;
  /** Data has come since the start-up watch last looked. */
  dataSeen: boolean;
  /** What the reports tell of the source. */
  timeToLoadMs: number | undefined;
  firstByteMs: number | undefined;
  decoderInitMs: number | undefined;
  height: number | undefined;
  bandwidthKbps: number | undefined;
  /** Bytes of the film are coming in. */
  receiving: boolean;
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
  /** The film stands at its end. */
  ended: boolean;
  /** The final one. */
  error: PlayerError | null;
}

export type EngineState = Readonly<ScreenCells & SourceCells & AttemptCells>;
export type CellChanges = Partial<EngineState>;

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
  ended: false,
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
  pendingResume: input.resumeTime,
  pendingSeek: undefined,
  settledFrom: 0,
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

export const firstCells = (input: PlayerEngineInput, now: number): EngineState => ({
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
  ...sourceCells(input, now),
  ...NEW_ATTEMPT,
  // A source that replaces another may be shorter, so it seeks only once its length is known.
  openAt: input.sourceSwitchSave ? undefined : resumeTargetForSource(input.resumeTime, 0),
});
