import type { AddonMeta, AddonStream } from '#/addons/addonTypes';
import type { Clock } from '#/core/clock';
import type { NetworkState } from '#/core/network';
import type { PlaybackErrorReport } from '#/core/reports/telemetryTypes';
import type { LibraryState } from '#/library/store/libraryStore';
import type { Unsubscribe } from '#/platform/subscription';
import type { TrackInput, TrackSession } from '#/subtitles/trackTypes';
import type { PlayerEngineInput } from '../engineTypes';
import type { PlaybackWatchdog } from '../failures/playbackWatchdog';
import type { PlayerErrorKind } from '../failures/playerErrors';
import type { saveCachedLink } from '../linkCache';
import type { EngineName } from '../session/playerSession';
import type { EngineState, StateChanges } from './engineState';
import type { Moment } from './engineTransitions';

type EngineLibrary = Pick<
  LibraryState,
  | 'getProgress'
  | 'updateProgress'
  | 'reportNowPlaying'
  | 'removeFromHistory'
  | 'isInLibrary'
  | 'addToLibrary'
  | 'markItemWatched'
>;

export interface EngineServices {
  clock: Clock;
  monotonicNow(): number;
  library: EngineLibrary;
  /** True while history from other devices may still arrive. */
  isLibraryLoading(): boolean;
  activeProfileId(): string | undefined;
  createTrackSession(input: TrackInput): TrackSession;
  /** Asks all add-ons if `addonId` is undefined. */
  queryStreams(addonId: string | undefined, type: string, ids: readonly string[]): Promise<AddonStream[]>;
  getSeries(id: string): Promise<AddonMeta | null>;
  diagnose(addonId: string | undefined, url: string): Promise<PlayerErrorKind | null>;
  /** Whether the media server has ended the user's session. */
  isServerSignedOut(entryId: string): boolean;
  saveCachedLink: typeof saveCachedLink;
  consumeRewatchIntent(imdbId: string, season?: number, episode?: number): boolean;
  reportPlaybackError(report: PlaybackErrorReport): void;
  reportPlaybackStarted(engine: string, source: string, extra: Record<string, unknown>): void;
  watchNetwork(listener: (state: NetworkState) => void): Unsubscribe;
  /** Reports whether the companion process is reachable. All films are loaded through it, downloads too. */
  watchCompanion(listener: (isInReach: boolean) => void): Unsubscribe;
  onAppStateChange(listener: (state: string) => void): Unsubscribe;
  /** Keeps the screen on until the returned function is called. */
  holdKeepAwake(): Unsubscribe;
  log(line: string): void;
}

export type TimerName = 'second' | 'startup' | 'finalError' | 'resumeSeek' | 'seekPush' | 'finishAtEnd';

/**
 * Shared by the engine's modules. Read `state` and `input` again after each change and each await: both are replaced.
 */
export interface EngineContext {
  readonly services: EngineServices;
  readonly tracks: TrackSession;
  readonly input: PlayerEngineInput;
  readonly state: EngineState;
  /** Replaced with every new source. */
  readonly watchdog: PlaybackWatchdog;
  now(): Moment;
  change(changes: StateChanges): void;
  /** Starts a timer, and cancels the previous one of that name. */
  after(name: TimerName, ms: number, run: () => void): void;
  cancel(...names: TimerName[]): void;
  /** Call before an await. The returned function tells whether the same source is still open in the same engine. */
  beginWait(): () => boolean;
  seekView(time: number): void;
  /** Like a seek by the viewer, also updates the engine's state. `seekView` only sends the seek to the video view. */
  seek(time: number): void;
  switchEngine(engine: EngineName, changes?: StateChanges): void;
}

export const reportedEngine = (engine: EngineName) => (engine === 'exo' ? 'exoplayer' : 'mpv');
