import type { StoreApi } from 'zustand/vanilla';
import type { ServerPlayRef } from '#/core/servers/mediaServerTypes';
import type { ProfileSettings } from '#/core/settings/profileSettings';
import type { HistoryItem } from '#/library/history/historyItem';
import type { VideoEvents, VideoSource, VideoViewHandle } from '#/platform/video/videoView';
import type { SavedTrackChoices, TrackCommand, TrackState } from '#/subtitles/trackTypes';
import type { FailedSources } from '#/ui/navigation/failedSources';
import type { SourcePick } from '#/ui/navigation/routes';
import type { StreamFileHints } from '#/ui/navigation/streamFileHints';
import type { AfterFailure, PlayerErrorCode, SourceInfo } from './failures/playerErrors';
import type { FileChapter } from './segments/chapterTitles';
import type { SkipSegments } from './segments/skipSegments';
import type { EngineName, PlayerSession } from './session/playerSession';
import type { AspectMode } from './view/aspectModes';

/** What the screen hands in on every render. Times are seconds. */
export interface PlayerEngineInput {
  session: PlayerSession;
  settings: ProfileSettings;
  /** Nothing is saved without it; it may come later. */
  imdbId?: string | undefined;
  catalogId?: string | undefined;
  videoId?: string | undefined;
  type?: string | undefined;
  season?: number | undefined;
  episode?: number | undefined;
  title?: string | undefined;
  episodeTitle?: string | undefined;
  poster?: string | undefined;
  backdrop?: string | undefined;
  animeRef?: string | undefined;
  resumeTime?: number | undefined;
  /** The length of a film, or of a usual episode, in the catalogue's words. A film far shorter is a placeholder. */
  catalogRuntime?: string | undefined;
  /** What the history knows of the title from before. */
  lastTime?: Pick<HistoryItem, 'duration' | 'currentTime'> | undefined;
  /** The source's release title. */
  torrentTitle?: string | undefined;
  fileSizeBytes?: number | undefined;
  streamHints?: StreamFileHints | undefined;
  initialSubtitleId?: string | undefined;
  initialSubtitleOffset?: number | undefined;
  initialAudioTrackId?: string | undefined;
  /** This source replaces another one of the same title at `resumeTime`. */
  sourceSwitchSave?: boolean | undefined;
  mediaServer?: ServerPlayRef | undefined;
  /** The source's address, when it was remembered and not asked for. */
  cachedLinkUrl?: string | undefined;
  /** The screen wants this very release again. */
  lockedResume?: boolean | undefined;
  sourcePick?: SourcePick | undefined;
  failedSources?: FailedSources | undefined;
  /** For a torrent that the device's own engine has ended; null for all else. */
  reopenTorrent?: ((url: string) => Promise<ReopenedTorrent | null>) | undefined;
  /** What a failure of this source is followed by depends on them. */
  sourceInfo: SourceInfo;
  /** The playing video's segments, for the point from which it counts as watched. */
  creditsSegmentsRef?: { readonly current: SkipSegments } | undefined;
}

export interface ReopenedTorrent {
  /** 'no-space' when the disk is full. */
  kind: string;
  /** Its new address, when it can go on. */
  url?: string;
}

export interface PlayerError {
  code: PlayerErrorCode;
  message: string;
  /** What the screen does about it. */
  next: AfterFailure;
  bothEnginesFailed?: boolean;
  /** How the failure was reported. */
  reportedType?: string;
  /** The engine to offer in this one's place. */
  otherEngine?: EngineName | undefined;
  /** The fault may be the app's, so the viewer is offered to report it. */
  reportable?: boolean;
}

/** Times are seconds. A member is another object only when it has changed. */
export interface PlayerEngineState extends TrackState {
  activeEngine: EngineName;
  /** What the view opens. */
  source: VideoSource;
  loaded: boolean;
  paused: boolean;
  /** These three change several times a second: select them only in the view that shows them. */
  time: number;
  bufferedTime: number;
  liveBehindSec: number;
  /** 0 while unknown. */
  duration: number;
  /** The view has not reached the place to go on from yet, so `time` says nothing of where the viewer is. */
  resuming: boolean;
  hasRenderedFrame: boolean;
  offline: boolean;
  /** From a change of engine until the new one shows a picture. */
  switchCoverHeld: boolean;
  buffering: boolean;
  /** The source does not answer, or brings nothing; it is asked again and again, and at once with "reconnect". */
  reconnecting: boolean;
  /** Bytes of the film are coming in. */
  receiving: boolean;
  /** The film stands at its end, and `paused` is what it was before. A seek goes on from elsewhere. */
  ended: boolean;
  /** After a seek or a resume nothing follows from being near the end, until the film has played on to here. */
  settledFrom: number;
  isLive: boolean;
  playbackRate: number;
  /** A watch party's correction, on top of the viewer's speed. */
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
  /** `settled` where nobody can have slipped: the film counts as having played on there. */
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

/** All of a view's events but the one about the sound's way out, which is the screen's. */
export type EngineViewHandlers = {
  [Name in Exclude<keyof VideoEvents, 'onAudioOutput'>]: (event: { nativeEvent: VideoEvents[Name] }) => void;
};

/** The same object for as long as the screen is open. */
export interface PlayerEngine {
  /** Read it with `useEngineState`. */
  store: Pick<StoreApi<PlayerEngineState>, 'getState' | 'getInitialState' | 'subscribe'>;
  send(command: PlayerCommand): void;
  getPosition(): number;
  getPaused(): boolean;
  /** The position now, between two reports of the view. */
  getLivePosition(): number;
  getProgressTick(): ProgressTick;
  /** Before the screen leaves, or goes on to another source or episode: with `finished`, the row of one that is over. */
  saveProgressFinal(finished?: HistoryItem | null): void;
  /** When the viewer closes the film: one that stands at its end has been finished, however it got there. */
  finishAtEnd(): void;
  playWithEngine(engine: EngineName): void;
  /** The subtitle and sound as the history keeps them. */
  savedChoices(): SavedTrackChoices;
  /** For `EngineView`. */
  view: { attach(handle: VideoViewHandle | null): void; handlers: EngineViewHandlers };
}
