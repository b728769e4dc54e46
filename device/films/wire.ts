// Messages between the page and the companion about films.

export interface FilmRequest {
  url: string;
  headers: Record<string, string>;
  /**
   * Whether the hosts named in the film's playlists get all headers, credentials included. False for films on the
   * user's own media server.
   */
  sharesHeaders?: boolean;
  /** Whether HLS or DASH is expected. */
  isPlaylist?: boolean;
  /** Whether the catalog lists this as a film or an episode, not as a live channel. It can still be a live event. */
  isListedAsFilm?: boolean;
  /** Whether the catalog lists this as a live channel. For types such as "anime", `isListedAsFilm` is false too. */
  isListedAsChannel?: boolean;
}

/**
 * The page sends this header with requests for WebVTT segments: "0" with the first one, "1" with the only retry. Names
 * don't tell, since some hosts also name video segments ".vtt".
 */
export const SUBTITLE_ATTEMPT = 'x-subtitle-attempt';

/** Download statistics of a film, for progress and failure reports. */
export interface FilmTraffic {
  bytes: number;
  /** Bytes per second, over the last two seconds. */
  rate: number;
  /** Time from opening the film to its first byte. */
  firstByteMs?: number;
  lastByteAgoMs?: number;
  /** Total time for which the film's readers have waited for its host. */
  waitedMs?: number;
  /** Content type of the film's own URL, not of its segments. */
  contentType?: string;
  /** Whether the host has stated a content length. If so, a response that ends normally is complete. */
  hasLength?: boolean;
  failure?: FilmFailure;
}

/** The last failed request for the film. */
export interface FilmFailure {
  /** Present if the host responded. Otherwise, `cause` says why it didn't. */
  status?: number;
  cause?: 'dns' | 'refused' | 'reset' | 'tls' | 'timeout' | 'address' | 'redirects' | 'slow' | 'space' | 'unknown';
  message?: string;
  /** Whether the film's own URL failed, not a segment. */
  isFilm: boolean;
  contentType?: string;
  contentLength?: number;
  /** The response header of the same name. */
  server?: string;
  retryAfterS?: number;
  /** The beginning of a text response. */
  body?: string;
  loadMs: number;
}

export interface FilmOpened {
  /** Path of the unmodified film. */
  address: string;
  /** Path of the film as a playlist whose segments are loaded through the companion. */
  playlistAddress: string;
  /** Whether ffmpeg is installed, which probes films and converts what the browser can't play. */
  canConvert: boolean;
}

export interface ContentsRequest {
  /**
   * Which cached probe results to discard, since the host may have replaced the file. "kept": those from an earlier
   * opening of the film. "all": all of them.
   */
  doubted: 'none' | 'kept' | 'all';
}

interface FilmStream {
  /** Index of the stream in the file. */
  stream: number;
  codec: string;
  language?: string;
  title?: string;
  isDefault: boolean;
  isForced: boolean;
  isHearingImpaired: boolean;
  /** Seconds from the film's start, if the file states them. */
  start?: number;
  end?: number;
}

export interface FilmVideo extends FilmStream {
  width: number;
  height: number;
  profile?: string;
  level?: number;
  pixelFormat?: string;
  /** Transfer function. "smpte2084" and "arib-std-b67" are HDR. */
  transfer?: string;
  dolbyVisionProfile?: number;
}

export interface FilmAudio extends FilmStream {
  profile?: string;
  channels: number;
  /** ffmpeg's name of the channel layout, such as "stereo" or "5.1(side)". */
  layout?: string;
}

export interface FilmText extends FilmStream {
  isBitmap: boolean;
  /** Statistics that some files contain: the number of cues, and the end of the last one. */
  framesTag?: string;
  durationTag?: string;
  /** The track's ID in the container, which differs from its index. */
  trackId?: number;
}

/** Result of probing a film. */
export interface FilmContents {
  container: string;
  /**
   * The playlist's segments have unusual file extensions, which newer ffmpeg versions only accept with an extra option.
   */
  hasOddNames?: boolean;
  /** Seconds. Absent for live streams and for files that don't state it. */
  duration?: number;
  /** Only set without a `duration`, and if known. */
  isLive?: boolean;
  /** Timestamp of the film's beginning, in seconds. */
  firstTime?: number;
  video: FilmVideo[];
  audio: FilmAudio[];
  text: FilmText[];
  chapters: { title?: string; start: number }[];
}

/** Why a probe failed: ffmpeg can't read the film, ffprobe didn't start, or it crashed. */
export type ProbeFailure = 'unreadable' | 'noProgram' | 'crashed';

/**
 * Whether text tracks are read separately from the video. This is needed for DASH, where ffmpeg would end the film at
 * the last cue, and for HLS, where ffmpeg ignores subtitles.
 */
export function hasSeparateText({ container, duration }: FilmContents): boolean {
  return (container === 'dash' || container === 'hls') && duration !== undefined;
}

/** Whether the film is a live channel sent as one endless file. If the file ends, the connection was lost. */
export function isEndless({ container, isLive = false }: FilmContents): boolean {
  return isLive && container !== 'dash' && container !== 'hls';
}

/** Encoders add 8 lines to 1080p video, and some playlists count them. */
const MAX_HEIGHT = 1088;

/** The video stream or variant to play: the largest of up to `MAX_HEIGHT`, else the smallest. */
export function bestVideo<Video extends { height: number }>(videos: readonly Video[]): Video | undefined {
  const bySize = videos.toSorted((one, other) => other.height - one.height);
  return bySize.find(({ height }) => height <= MAX_HEIGHT) ?? bySize.at(-1);
}

/** Start times and durations of a text track's cues, in milliseconds. */
export interface CueTimes {
  starts: number[];
  durations: number[];
}

/** Parses "1:02:03.50" or "02:03.50". */
export function parseClockTime(clock: string): number {
  return clock.split(':').reduce((total, part) => total * 60 + Number(part), 0);
}

type StreamPlan = { stream: number; convert: boolean };

export interface FeedRequest {
  /** Seconds into the film. */
  start: number;
  video?: StreamPlan;
  /** `start` is the position at which the audio begins, if known. If the file doesn't state it, the page detects it. */
  audio?: StreamPlan & { start?: number };
  /** Bitmap subtitle stream to burn into the video, which must be converted for it. */
  burn?: number;
  burnDelayMs?: number;
  /** Halves the width and height of converted video, for slow computers. */
  isHalved?: boolean;
}

/** Converted video is requested this much before the playback position, so that it includes that position. */
export const CONVERSION_LEAD_S = 0.2;

/** Offset of the timestamps in the feed's media, so that none is negative. */
export const FEED_SHIFT_S = 10;

/** The feed consists of frames: a kind (one byte), a length (four bytes, big-endian) and the body. */
export const FEED_FRAME = { media: 0, message: 1 } as const;
export const FEED_HEAD_BYTES = 5;

export type FeedMessage =
  /** A line of a text track in ASS format. The lines before the first event are its header. */
  | { kind: 'cue'; stream: number; line: string }
  | { kind: 'log'; text: string }
  /** The last message. A feed that ends without it was interrupted. */
  | { kind: 'end'; failed: boolean };
