import type { StoreApi } from 'zustand/vanilla';
import type { ServerPlayRef } from '#/core/servers/mediaServerTypes';
import type { ProfileSettings } from '#/core/settings/profileSettings';
import type { SelectedTrack, VideoEvents } from '#/platform/video/videoView';
import type { StreamFileHints } from '#/ui/navigation/streamFileHints';
import type { SubtitleKind } from './choice/embeddedTrackKind';
import type { CueText } from './cues/subtitleCues';

export interface PlayerAudioTrack {
  /** The index as text. */
  id: string;
  index: number;
  /** Empty if the file names none. */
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
  /** From the file's statistics: the number of lines, and when the last one ends. */
  frames: number | null;
  lastCueSec: number | null;
  /** Number of cues, counted by the view or read from the file's index. */
  cues: number | null;
}

/** A subtitle file that an add-on or a media server offers. */
export interface OnlineSubtitle {
  id: string;
  /** For display. */
  language: string;
  /** As its source sent it, in lower case. */
  languageCode: string;
  downloadUrl: string;
  hearing_impaired: boolean;
  /** Set if the file is known to lack most of the dialogue. */
  partialKind?: SubtitleKind;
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

/** What is playing. The session itself detects changes of the stream, engine, title and settings. */
export interface TrackInput {
  /** `infoHash` is also set for ordinary links to a torrent's file, such as those of debrid services. */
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
  /** The subtitle chosen in the title's last playback, for the previous source or for the previous episode. */
  initialSubtitleId?: Maybe<string>;
  initialSubtitleOffset?: Maybe<number>;
  initialAudioTrackId?: Maybe<string>;
  /** Whether the source was switched during playback. The initial choices are then those of the previous source. */
  sourceSwitchSave?: Maybe<boolean>;
}

/** Times are in seconds. */
export interface TrackPlayback {
  time: number;
  /** 0 while unknown. */
  duration: number;
  /** Also true while buffering, since subtitles mustn't run ahead of the picture. */
  paused: boolean;
  rate: number;
}

export type TrackCommand =
  | { type: 'selectAudioTrack'; id: string }
  /** Null turns subtitles off. */
  | { type: 'selectSubtitle'; id: string | null }
  | { type: 'selectOnlineSubtitle'; idx: number }
  | { type: 'setSubtitleOffset'; offsetSeconds: number }
  | { type: 'undoSubtitleSync' };

/** Fields keep their identity unless their value changes. */
export interface TrackState {
  audioTracks: readonly PlayerAudioTrack[];
  selectedAudioTrackId: string | null;
  audioChosenByViewer: boolean;
  subtitleTracks: readonly PlayerSubtitleTrack[];
  /** "off", the id of an embedded track, or null without a choice and for an online subtitle. */
  selectedSubtitleId: string | null;
  subtitleAutoPicked: boolean;
  /** The media server's subtitles come before those of add-ons. */
  onlineSubtitles: readonly OnlineSubtitle[];
  activeOnlineSubIdx: number | null;
  /** In seconds. Positive values show the text later. */
  subtitleOffset: number;
  subtitleTimingSupport: SubtitleTimingSupport;
  appliedSubtitleOffset: number;
  activeCue: CueText;
  subtitleSyncActive: boolean;
  /** Increases with each newly applied automatic sync. */
  subtitleSyncNoticeId: number;
  /** For failure reports. */
  subtitleKind: 'none' | 'text' | 'image';
  /** Props of the video view, like the next two. */
  selectedAudioTrack: SelectedTrack;
  selectedTextTrack: SelectedTrack;
  subtitleDelayMs: number;
}

/** Stored with the watch progress. */
export interface SavedTrackChoices {
  subtitleId?: string;
  subtitleOffset?: number;
  audioTrackId?: string;
}

type TrackEventName = 'onAudioTracks' | 'onTextTracks' | 'onTimedText' | 'onSubtitleCueTimes';

/** The audio and subtitle tracks of a player screen: the lists, the choices and the current subtitle text. */
export interface TrackSession {
  store: Pick<StoreApi<TrackState>, 'getState' | 'getInitialState' | 'subscribe'>;
  /** Starts searching and loading. Returns a function that stops everything. */
  open(): () => void;
  setInput(input: TrackInput): void;
  setPlayback(playback: TrackPlayback): void;
  /** Event props of the video view. */
  handlers: { [Name in TrackEventName]: (event: { nativeEvent: VideoEvents[Name] }) => void };
  send(command: TrackCommand): void;
  savedChoices(): SavedTrackChoices;
}
