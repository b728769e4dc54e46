import type { StoreApi } from 'zustand/vanilla';
import type { ServerPlayRef } from '#/core/servers/mediaServerTypes';
import type { ProfileSettings } from '#/core/settings/profileSettings';
import type { HistoryItem } from '#/library/history/historyItem';
import type { VideoEvents, VideoSource, VideoViewHandle } from '#/platform/video/videoView';
import type { SavedTrackChoices, TrackCommand, TrackState } from '#/subtitles/trackTypes';
import type { FailedSources } from '#/ui/navigation/failedSources';
import type { SourcePick } from '#/ui/navigation/routes';
import type { StreamFileHints } from '#/ui/navigation/streamFileHints';
import type { FailureOutcome, PlayerErrorCode, SourceInfo } from './failures/playerErrors';
import type { FileChapter } from './segments/chapterTitles';
import type { SkipSegments } from './segments/skipSegments';
import type { EngineName, PlayerSession } from './session/playerSession';
import type { AspectMode } from './view/aspectModes';

/** Passed by the screen on every render. Times are in seconds. */
export interface PlayerEngineInput {
  session: PlayerSession;
  settings: ProfileSettings;
  /** May be set later. Nothing is saved until then. */
  imdbId?: string;
  catalogId?: string;
  videoId?: string;
  type?: string;
  season?: number;
  episode?: number;
  title?: string;
  episodeTitle?: string;
  poster?: string;
  backdrop?: string;
  animeRef?: string;
  resumeTime?: number;
  /** Length of the film or of a typical episode, as text such as "90 min". */
  catalogRuntime?: string;
  /** The title's history entry from before this playback. */
  lastTime?: Pick<HistoryItem, 'duration' | 'currentTime'>;
  /** The source's release title. */
  torrentTitle?: string;
  fileSizeBytes?: number;
  streamHints?: StreamFileHints;
  initialSubtitleId?: string;
  initialSubtitleOffset?: number;
  initialAudioTrackId?: string;
  /** Whether this source replaces another one of the same title. `resumeTime` is then the position of the switch. */
  sourceSwitchSave?: boolean;
  mediaServer?: ServerPlayRef;
  /** The source's URL, if it comes from the link cache. */
  cachedLinkUrl?: string;
  /** The title must resume with this exact release. */
  lockedResume?: boolean;
  sourcePick?: SourcePick;
  failedSources?: FailedSources;
  /** Reopens a torrent that the device's torrent engine has dropped. Resolves to null for other URLs. */
  reopenTorrent?: (url: string) => Promise<ReopenedTorrent | null>;
  /** Where the source comes from and who chose it. `failureOutcome` needs this to decide what follows an error. */
  sourceInfo: SourceInfo;
  /** The video's skip segments. The video counts as watched from its credits on. */
  creditsSegmentsRef?: { readonly current: SkipSegments };
}

export interface ReopenedTorrent {
  /** 'no-space' if the disk is full. The player ignores other values. */
  kind: string;
  /** The new URL, if playback can continue. */
  url?: string;
}

export interface PlayerError {
  code: PlayerErrorCode;
  message: string;
  next: FailureOutcome;
  bothEnginesFailed?: boolean;
  /** The `errorType` under which telemetry received the error. */
  reportedType?: string;
  /** Engine to offer instead. */
  otherEngine?: EngineName;
  /** Whether the viewer can report the error, since the app may be at fault. */
  reportable?: boolean;
}

/** Times are in seconds. Unchanged members keep their identity. */
export interface PlayerEngineState extends TrackState {
  activeEngine: EngineName;
  source: VideoSource;
  loaded: boolean;
  paused: boolean;
  /**
   * `time`, `bufferedTime` and `liveBehindSec` change several times a second: select them only where they are shown.
   */
  time: number;
  bufferedTime: number;
  liveBehindSec: number;
  /** 0 while unknown. */
  duration: number;
  /** The host sends a short clip in place of the title, such as "Being downloaded". */
  isClip: boolean;
  /** The view hasn't reached the resume position yet, so `time` isn't the viewer's position. */
  resuming: boolean;
  hasRenderedFrame: boolean;
  offline: boolean;
  /** Offline, and the film can't load. A downloaded one needs only the companion. */
  awaitsConnection: boolean;
  /** True from a change of engine until the new one renders a frame. */
  switchCoverHeld: boolean;
  buffering: boolean;
  /**
   * The source doesn't respond or sends no data. The player retries regularly, and at once on the "reconnect" command.
   */
  reconnecting: boolean;
  /** Data of the film is arriving. */
  receiving: boolean;
  /** The film is at its end. `paused` keeps its value, so the film plays on after a seek. */
  ended: boolean;
  /** After a seek or resume, the film can't count as finished until it has played up to this position. */
  endCountsFrom: number;
  isLive: boolean;
  playbackRate: number;
  /** A watch party's correction, multiplied with `playbackRate`. */
  syncRate: number;
  aspectMode: AspectMode;
  fileChapters: readonly FileChapter[] | null;
  error: PlayerError | null;
}

export type PlayerCommand =
  | { type: 'play' }
  | { type: 'pause' }
  | { type: 'reconnect' }
  | { type: 'goLive' }
  /** `settled` marks a deliberate seek, such as skipping the credits. The film can then count as finished at once. */
  | { type: 'seek'; time: number; exact?: boolean; settled?: boolean }
  | { type: 'setPlaybackRate'; rate: number }
  | { type: 'setSyncRate'; rate: number }
  | { type: 'setAspectMode'; mode: AspectMode }
  | TrackCommand;

export interface ProgressTick {
  position: number;
  /** On the monotonic clock; 0 before the first report. */
  at: number;
}

/** Handlers for all events of the view, except `onAudioOutput`, which the screen handles. */
export type EngineViewHandlers = {
  [Name in Exclude<keyof VideoEvents, 'onAudioOutput'>]: (event: { nativeEvent: VideoEvents[Name] }) => void;
};

/** Stays the same object while the screen is open. */
export interface PlayerEngine {
  /** Read it with `useEngineState`. */
  store: Pick<StoreApi<PlayerEngineState>, 'getState' | 'getInitialState' | 'subscribe'>;
  send(command: PlayerCommand): void;
  getPosition(): number;
  getPaused(): boolean;
  /** The current position, extrapolated from the view's last report. */
  getLivePosition(): number;
  getProgressTick(): ProgressTick;
  /**
   * Call before closing the screen or changing the source or episode. Saves `finished`, the history row of a finished
   * episode, or else the current position.
   */
  saveProgressFinal(finished?: HistoryItem | null): void;
  /** Call when the viewer closes the player. A film at its end counts as finished, even right after a seek. */
  finishAtEnd(): void;
  playWithEngine(engine: EngineName): void;
  /** Subtitle and audio choices, as stored in the history. */
  savedChoices(): SavedTrackChoices;
  /** For `EngineView`. */
  view: { attach(handle: VideoViewHandle | null): void; handlers: EngineViewHandlers };
}
