import type { Ref } from 'react';

export interface VideoSource {
  uri: string;
  headers?: Record<string, string>;
  /** Whether the headers are for all hosts that a playlist names, and not just for the host of `uri`. */
  sharesHeaders?: boolean;
  /** Set if the video hardly contains closed captions, so that nothing is loaded just to look for them. */
  hasNoCaptions?: boolean;
  /** Whether the catalog lists this as a film or an episode, not as a live channel. The stream can still be live. */
  isListedAsFilm?: boolean;
  isListedAsChannel?: boolean;
  /**
   * Minimum length of a file that states no duration. If it ends earlier, it was cut off. Ignored if the host has sent
   * a `Content-Length` header.
   */
  minSeconds?: number;
  /** The expected response headers. Ignored here, since the format is detected from the data. */
  responseHeaders?: Record<string, string>;
  /** Undefined for a plain file. */
  type?: 'hls' | 'dash';
  startPositionSeconds?: number;
  /** A new value opens the same URL again, at `startPositionSeconds`. */
  reconnect?: number;
}

export interface SelectedTrack {
  type: 'disabled' | 'index' | 'language';
  /** A track's `index`, or a language code. */
  value?: number | string;
}

export interface BufferConfig {
  minBufferMs: number;
  maxBufferMs: number;
  bufferForPlaybackMs: number;
  bufferForPlaybackAfterRebufferMs: number;
  targetBufferBytes: number;
}

export interface MediaTrack {
  index: number;
  language?: string;
  title?: string;
  selected: boolean;
  supported: boolean;
  isForced: boolean;
  isDefault: boolean;
  isHearingImpaired: boolean;
}

export interface VideoTextTrack extends MediaTrack {
  isBitmap: boolean;
  framesTag?: string;
  durationTag?: string;
  cueCount?: number;
  /** The track's number in the file. */
  srcId?: number;
}

/**
 * A failed load. The app classifies it by searching the whole record as JSON, so fields without a value must be
 * undefined.
 */
export interface VideoFailure {
  errorCode: string;
  errorString: string;
  causeMessage?: string;
  /** Full class name of the original exception. `causeChain` lists those around it, outermost first. */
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

/** Times are in seconds, unless the name says otherwise. */
export interface VideoEvents {
  /** If `isLive` and `duration` are both missing, it isn't known yet whether the source is live. */
  onLoad: { duration?: number; currentTime: number; naturalSize: { width: number; height: number }; isLive?: boolean };
  onProgress: {
    currentTime: number;
    playableDuration: number;
    seekableDuration?: number;
    /** In bytes per second. */
    dlBps?: number;
    lastByteAgoMs?: number;
    firstByteMs?: number;
    hasRenderedFrame: boolean;
    isLive?: boolean;
  };
  onBuffer: { isBuffering: boolean };
  onError: { error: VideoFailure };
  /** Playback is at the end, whether by playing or by a seek. A seek elsewhere continues it. */
  onEnd: Record<string, never>;
  onAudioTracks: { audioTracks: MediaTrack[] };
  onTextTracks: { textTracks: VideoTextTrack[] };
  /** In bits per second. */
  onBandwidthUpdate: { bitrate: number };
  onDecoderInit: { initMs: number };
  onSeek: { seekTime: number };
  /** The cue to show now. All fields are undefined if there is none. */
  onTimedText: { text?: string; topText?: string; ass?: string; assHeader?: string };
  /** In milliseconds. */
  onSubtitleCueTimes: { tracks: { index: number; starts: number[]; durations: number[] }[] };
  onChapters: { chapters: { title?: string; start: number }[] };
  onPlayerLog: { level: 'error' | 'warn'; source: string; text: string };
  onAudioOutput: { bitstream: boolean };
  /**
   * The device has paused or resumed the film by itself: for a call, an unplugged headset, or because the browser
   * blocks sound until the user interacts with the page.
   */
  onPausedByDevice: { paused: boolean };
}

export type EmitVideoEvent = <Name extends keyof VideoEvents>(name: Name, payload: VideoEvents[Name]) => void;

/** The requested state of a video view, which applies every change. */
export interface VideoProps {
  source: VideoSource;
  paused?: boolean;
  rate?: number;
  resizeMode?: 'fit' | 'cover';
  selectedAudioTrack?: SelectedTrack;
  selectedTextTrack?: SelectedTrack;
  bufferConfig?: BufferConfig;
  /** Ignored here, since all modes look the same in a browser. */
  dolbyVisionMode?: string;
  subtitleDelayMs?: number;
  /** Sends progress events half as often, to save battery. */
  sparseProgress?: boolean;
  nightMode?: boolean;
  stereoDownmix?: boolean;
  /** Ignored here, since browsers can't output undecoded sound. */
  audioPassthrough?: boolean;
}

export interface VideoViewHandle {
  /** `values` is [seconds] for "seek", [seconds, true] for an exact "seek", and [] for "seekToLive". */
  command(name: 'seek' | 'seekToLive', values: unknown[]): void;
}

/** Events are wrapped in `nativeEvent`, as those of React Native's native views. */
export type VideoViewProps = VideoProps & {
  [Name in keyof VideoEvents]?: (event: { nativeEvent: VideoEvents[Name] }) => void;
} & { ref?: Ref<VideoViewHandle> };
