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
import type { CellChanges, EngineState } from './engineState';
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

/** All that the engine needs of the world around it. */
export interface EngineServices {
  clock: Clock;
  monotonicNow(): number;
  library: EngineLibrary;
  /** What was watched on other devices may still be on its way. */
  isLibraryLoading(): boolean;
  activeProfileId(): string | undefined;
  createTrackSession(input: TrackInput): TrackSession;
  /** Of one add-on, or of all. */
  queryStreams(addonId: string | undefined, type: string, videoId: string): Promise<AddonStream[]>;
  getSeries(id: string): Promise<AddonMeta | null>;
  diagnose(addonId: string | undefined, url: string): Promise<PlayerErrorKind | null>;
  /** By the media server that the film comes from. */
  isSignedOut(entryId: string): boolean;
  saveCachedLink: typeof saveCachedLink;
  consumeRewatchIntent(imdbId: string, season?: number, episode?: number): boolean;
  reportPlaybackError(report: PlaybackErrorReport): void;
  reportPlaybackStarted(engine: string, source: string, extra: Record<string, unknown>): void;
  watchNetwork(listener: (state: NetworkState) => void): Unsubscribe;
  /** Every film comes through the companion, also one that is saved on this computer. */
  watchCompanion(listener: (isInReach: boolean) => void): Unsubscribe;
  onAppStateChange(listener: (state: string) => void): Unsubscribe;
  /** Keeps the screen on until the answer is called. */
  holdKeepAwake(): Unsubscribe;
  log(line: string): void;
}

export type TimerName = 'second' | 'startup' | 'finalError' | 'resumeSeek' | 'seekPush' | 'standsAtEnd';

/** What the engine's parts share. They read the state and the input anew after every change and every wait. */
export interface EngineContext {
  readonly services: EngineServices;
  readonly tracks: TrackSession;
  readonly input: PlayerEngineInput;
  readonly state: EngineState;
  /** The current source's. */
  readonly watchdog: PlaybackWatchdog;
  now(): Moment;
  change(changes: CellChanges): void;
  /** One timer of each name: a new one takes the place of the one before. */
  after(name: TimerName, ms: number, run: () => void): void;
  cancel(...names: TimerName[]): void;
  /** For a wait: its answer tells whether the same source is still open in the same engine. */
  beginWait(): () => boolean;
  seekView(time: number): void;
  /** As the viewer does it. */
  seek(time: number): void;
  switchEngine(engine: EngineName, changes?: CellChanges): void;
}

/** As reports and breadcrumbs name it. */
export const reportedEngine = (engine: EngineName) => (engine === 'exo' ? 'exoplayer' : 'mpv');
