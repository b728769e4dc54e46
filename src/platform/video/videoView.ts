import type { Ref } from 'react';

export interface VideoSource {
  uri: string;
  headers?: Record<string, string>;
  /** The headers are meant for all hosts that a playlist names, and not for the address' own alone. */
  sharesHeaders?: boolean;
  /** As a film or an episode, and not as a channel. */
  isListedAsFilm?: boolean;
  /** A file that states no length has been cut off where it ends before, unless its host has counted the bytes. */
  leastSeconds?: number;
  /** What the answer's headers should say. The view looks at the bytes themselves, whatever they are called. */
  responseHeaders?: Record<string, string>;
  /** "hls" or "dash"; absent for a plain file. */
  type?: 'hls' | 'dash';
  startPositionSeconds?: number;
  /** A new value opens the same address again, at `startPositionSeconds`. */
  reconnect?: number;
}

export interface SelectedTrack {
  type: 'disabled' | 'index' | 'language';
  /** A track's `index` as this view lists it, or a language code. */
  value?: number | string;
}

export interface BufferConfig {
  minBufferMs: number;
  maxBufferMs: number;
  bufferForPlaybackMs: number;
  bufferForPlaybackAfterRebufferMs: number;
  targetBufferBytes: number;
}

export interface VideoTrack {
  index: number;
  language?: string;
  title?: string;
  selected: boolean;
  /** False marks a track that this view can't play. */
  supported: boolean;
  isForced: boolean;
  isDefault: boolean;
  isHearingImpaired: boolean;
}

export interface VideoTextTrack extends VideoTrack {
  isBitmap: boolean;
  framesTag?: string;
  durationTag?: string;
  cueCount?: number;
  /** The track's own number in the file. */
  srcId?: number;
}

/** A failed load. Whoever reads it searches the whole record as text, so a field without a value stays away. */
export interface VideoFailure {
  errorCode: string;
  errorString: string;
  causeMessage?: string;
  /** A dotted class name, and those on the way to it, outermost first. */
  cause?: string;
  causeChain?: string[];
  causeKind?: string;
  httpStatus?: number;
  contentType?: string;
  contentLength?: number;
  bytesLoaded?: number;
  loadMs?: number;
  firstByteMs?: number;
  dataType?: 'media' | 'manifest' | 'init' | 'drm' | 'sub' | 'other';
  retryAfterS?: number;
  serverToken?: string;
  bodySnippet?: string;
  decoderCap?: string;
  failedDecoder?: string;
  failedMime?: string;
  endReason?: string;
}

/** Times are in seconds where the name does not say otherwise. */
export interface VideoEvents {
  /** Without `isLive`, a source that has no duration may be either. */
  onLoad: { duration?: number; currentTime: number; naturalSize: { width: number; height: number }; isLive?: boolean };
  onProgress: {
    currentTime: number;
    playableDuration: number;
    seekableDuration?: number;
    /** Bytes a second. */
    dlBps?: number;
    lastByteAgoMs?: number;
    firstByteMs?: number;
    hasRenderedFrame: boolean;
    isLive?: boolean;
  };
  onBuffer: { isBuffering: boolean };
  onError: { error: VideoFailure };
  /** The film stands at its end, whether it ran there or was taken there. A seek goes on from elsewhere. */
  onEnd: Record<string, never>;
  onAudioTracks: { audioTracks: VideoTrack[] };
  onTextTracks: { textTracks: VideoTextTrack[] };
  /** Bits a second. */
  onBandwidthUpdate: { bitrate: number };
  onDecoderInit: { initMs: number };
  onSeek: { seekTime: number };
  /** The cue to show now; none of the fields means none. */
  onTimedText: { text?: string; topText?: string; ass?: string; assHeader?: string };
  /** In milliseconds. */
  onSubtitleCueTimes: { tracks: { index: number; starts: number[]; durations: number[] }[] };
  onChapters: { chapters: { title?: string; start: number }[] };
  onPlayerLog: { level: 'error' | 'warn'; source: string; text: string };
  onAudioOutput: { bitstream: boolean };
  /**
   * The device has stopped the film by itself, or lets it go on: a call came in, a headset was pulled out, or the
   * browser starts no sound on a page that nobody has touched yet.
   */
  onPausedByDevice: { paused: boolean };
}

export type EmitVideoEvent = <Name extends keyof VideoEvents>(name: Name, payload: VideoEvents[Name]) => void;

/** What the app wants of a video view; the view follows every change. */
export interface VideoProps {
  source: VideoSource;
  paused?: boolean;
  rate?: number;
  resizeMode?: 'fit' | 'cover';
  selectedAudioTrack?: SelectedTrack;
  selectedTextTrack?: SelectedTrack;
  bufferConfig?: BufferConfig;
  /** The browser's screen is a standard one for every film, so all modes show the same picture here. */
  dolbyVisionMode?: string;
  subtitleDelayMs?: number;
  /** Progress is reported half as often, which spares the battery. */
  sparseProgress?: boolean;
  nightMode?: boolean;
  stereoDownmix?: boolean;
  /** The browser sends no undecoded sound out. */
  audioPassthrough?: boolean;
}

export interface VideoViewHandle {
  /** "seek" takes [seconds] or [seconds, true]; "seekToLive" takes []. */
  command(name: 'seek' | 'seekToLive', values: unknown[]): void;
}

/** Native views hand their events over wrapped. */
export type VideoViewProps = VideoProps & {
  [Name in keyof VideoEvents]?: (event: { nativeEvent: VideoEvents[Name] }) => void;
} & { ref?: Ref<VideoViewHandle> };
