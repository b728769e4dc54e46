import type { StoreApi } from 'zustand/vanilla';
import type { ServerPlayRef } from '#/core/servers/mediaServerTypes';
import type { ProfileSettings } from '#/core/settings/profileSettings';
import type { SelectedTrack, VideoEvents } from '#/platform/video/videoView';
import type { StreamFileHints } from '#/ui/navigation/streamFileHints';
import type { CueText } from './cues/subtitleCues';

export interface PlayerAudioTrack {
  /** The index as text. */
  id: string;
  index: number;
  /** Empty when the file names none. */
  language: string;
  title: string;
  selected: boolean;
  supported: boolean;
  isForced: boolean;
  isDefault: boolean;
  isHearingImpaired: boolean;
}

/** A subtitle track inside the video. */
export interface PlayerSubtitleTrack extends PlayerAudioTrack {
  isBitmap: boolean;
  /** From the file's statistics: how many lines the track has, and how long it lasts. */
  frames: number | null;
  lastCueSec: number | null;
  /** As counted by the view or from the file's index. */
  cues: number | null;
}

/** A subtitle file that an add-on or a media server offers. */
export interface OnlineSubtitle {
  id: string;
  /** For display. */
  language: string;
  /** As its source gave it, in lower case. */
  languageCode: string;
  downloadUrl: string;
  hearing_impaired: boolean;
  /** Only what is said in a foreign language. */
  isForced?: boolean;
  sourceAddonId: string;
  sourceAddonName: string;
  label?: string;
  requestHeaders?: Record<string, string>;
}

export type SubtitleTimingSupport = 'none' | 'laterOnly' | 'both';

export type TrackSettings = Pick<
  ProfileSettings,
  | 'audioLanguage'
  | 'subtitleLanguage'
  | 'secondarySubtitleLanguage'
  | 'subtitlesOffByDefault'
  | 'subtitles'
  | 'preferHearingImpaired'
  | 'subtitleAutoSync'
>;

type Maybe<Value> = Value | null | undefined;

/** What plays. The session finds out by itself what has changed: the stream, the engine, the title or a setting. */
export interface TrackInput {
  stream: { url: string; headers?: Maybe<Record<string, string>>; infoHash?: Maybe<string>; fileIdx?: Maybe<number> };
  engine: 'exo' | 'mpv';
  settings: TrackSettings;
  streamHints?: Maybe<StreamFileHints>;
  mediaServer?: Maybe<ServerPlayRef>;
  catalogId?: Maybe<string>;
  imdbId?: Maybe<string>;
  videoId?: Maybe<string>;
  type?: Maybe<string>;
  season?: Maybe<number>;
  episode?: Maybe<number>;
  /** What `savedChoices` gave when this title played last. */
  initialSubtitleId?: Maybe<string>;
  initialSubtitleOffset?: Maybe<number>;
  initialAudioTrackId?: Maybe<string>;
  /** This source takes over from another one of the same playback, and these are the choices that were in force. */
  sourceSwitchSave?: Maybe<boolean>;
}

/** Where playback stands, in seconds. */
export interface TrackPlayback {
  time: number;
  /** 0 while unknown. */
  duration: number;
  /** True also while it waits for data: the subtitles must not run ahead of a picture that stands. */
  paused: boolean;
  rate: number;
}

export type TrackCommand =
  | { type: 'selectAudioTrack'; id: string }
  /** Null is off. */
  | { type: 'selectSubtitle'; id: string | null }
  | { type: 'selectOnlineSubtitle'; idx: number }
  | { type: 'setSubtitleOffset'; offsetSeconds: number }
  | { type: 'undoSubtitleSync' };

/** A member is another object only when it has changed. */
export interface TrackState {
  audioTracks: readonly PlayerAudioTrack[];
  selectedAudioTrackId: string | null;
  audioChosenByViewer: boolean;
  subtitleTracks: readonly PlayerSubtitleTrack[];
  /** "off", the id of an embedded track, or null while nothing is chosen or an online subtitle is. */
  selectedSubtitleId: string | null;
  subtitleAutoPicked: boolean;
  /** The media server's first, then the add-ons'. */
  onlineSubtitles: readonly OnlineSubtitle[];
  activeOnlineSubIdx: number | null;
  /** Seconds; positive shows the text later. */
  subtitleOffset: number;
  subtitleTimingSupport: SubtitleTimingSupport;
  appliedSubtitleOffset: number;
  activeCue: CueText;
  subtitleSyncActive: boolean;
  /** Grows by one with each newly applied automatic sync. */
  subtitleSyncNoticeId: number;
  /** For failure reports. */
  subtitleKind: 'none' | 'text' | 'image';
  /** These three are props of the video view. */
  selectedAudioTrack: SelectedTrack;
  selectedTextTrack: SelectedTrack;
  subtitleDelayMs: number;
}

/** What is stored with the progress. */
export interface SavedTrackChoices {
  subtitleId?: string;
  subtitleOffset?: number;
  audioTrackId?: string;
}

type TrackEventName = 'onAudioTracks' | 'onTextTracks' | 'onTimedText' | 'onSubtitleCueTimes';

/** The tracks of one player screen: their lists, the choice among them, and the subtitle text of the moment. */
export interface TrackSession {
  store: Pick<StoreApi<TrackState>, 'getState' | 'getInitialState' | 'subscribe'>;
  /** Starts searching and loading; nothing happens before. Its answer ends all of it. */
  open(): () => void;
  setInput(input: TrackInput): void;
  setPlayback(playback: TrackPlayback): void;
  /** To be spread onto the video view. */
  handlers: { [Name in TrackEventName]: (event: { nativeEvent: VideoEvents[Name] }) => void };
  send(command: TrackCommand): void;
  savedChoices(): SavedTrackChoices;
  choicesForHistory(): SavedTrackChoices;
}
