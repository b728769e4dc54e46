// What the page and the companion tell each other about a film.

export interface FilmRequest {
  url: string;
  headers: Record<string, string>;
  /** The headers may go in full to the hosts that the film's playlists name. Those of a user's own server may not. */
  sharesHeaders?: boolean;
  /** Whether HLS or DASH is expected. */
  isPlaylist?: boolean;
  /** It is listed as a film or an episode. That may be a live event all the same. */
  isListedAsFilm?: boolean;
}

/** How the bytes of a film have been coming in, for the reader's progress and failure reports. */
export interface FilmTraffic {
  bytes: number;
  /** Bytes a second, over the last moments. */
  rate: number;
  /** Milliseconds from opening the film to its first byte. Absent before it. */
  firstByteMs?: number;
  lastByteAgoMs?: number;
  /** Milliseconds for which a reader of the film has had to wait for its host. */
  waitedMs?: number;
  /** The type that the film's own address answered with. */
  contentType?: string;
  /** The host has said how many bytes there are: what has ended has come whole. */
  hasLength?: boolean;
  failure?: FilmFailure;
}

/** The last request for the film that was not answered as wanted. */
export interface FilmFailure {
  /** Present when the host answered; `cause` says why it did not. */
  status?: number;
  cause?: 'dns' | 'refused' | 'reset' | 'tls' | 'timeout' | 'address' | 'redirects' | 'slow' | 'space' | 'unknown';
  message?: string;
  /** Whether the film's own address failed, and not a part that it names. */
  isFilm: boolean;
  contentType?: string;
  contentLength?: number;
  /** The answering server's software, as it names itself. */
  server?: string;
  retryAfterS?: number;
  /** The start of an answer in words. */
  body?: string;
  loadMs: number;
}

export interface FilmOpened {
  /** Where the film's bytes are. */
  address: string;
  /** Where it is as a playlist whose parts come through the companion. */
  playlistAddress: string;
  /** Whether ffmpeg is there, to look into the film and to play what the browser can't. */
  canConvert: boolean;
}

export interface ContentsRequest {
  /**
   * What counts no more, since the film does not play as what it is said to be: what was kept from an earlier opening, or
   * all. The host may hand out something else by now.
   */
  doubted: 'none' | 'kept' | 'all';
}

interface FilmStream {
  /** The stream's number in the file. */
  stream: number;
  codec: string;
  language?: string;
  title?: string;
  isDefault: boolean;
  isForced: boolean;
  isHearingImpaired: boolean;
  /** When the stream begins and ends, in seconds from the film's start, where the file tells. */
  start?: number;
  end?: number;
}

export interface FilmVideo extends FilmStream {
  width: number;
  height: number;
  profile?: string;
  level?: number;
  pixelFormat?: string;
  /** "smpte2084" and "arib-std-b67" are the two of high dynamic range. */
  transfer?: string;
  dolbyVisionProfile?: number;
}

export interface FilmAudio extends FilmStream {
  profile?: string;
  channels: number;
  /** Where the channels belong, as ffmpeg names it: "stereo", "5.1(side)". */
  layout?: string;
}

export interface FilmText extends FilmStream {
  isBitmap: boolean;
  /** Statistics that some files carry: the number of cues and how far they reach, as texts. */
  framesTag?: string;
  durationTag?: string;
  /** The track's own number in the file. */
  trackId?: number;
}

/** What the probe of the film found. */
export interface FilmContents {
  container: string;
  /** The parts of a playlist are not named like media; newer versions of ffmpeg want to be told that this is all right. */
  hasOddNames?: boolean;
  /** Seconds; absent for a live stream and for a file that does not state it. */
  duration?: number;
  /** Of what has no duration; absent while nobody can tell. */
  isLive?: boolean;
  /** What the film's own clock shows at its beginning, in seconds. */
  firstTime?: number;
  video: FilmVideo[];
  audio: FilmAudio[];
  text: FilmText[];
  chapters: { title?: string; start: number }[];
}

/** Why a film could not be probed: it is none that ffmpeg reads, ffprobe did not start, or it died. */
export type ProbeFailure = 'unreadable' | 'noProgram' | 'crashed';

/** ffmpeg ends a DASH film with the last cue of any text that it reads along, and does not read those of an HLS film. */
export function hasTextApart({ container, duration }: FilmContents): boolean {
  return (container === 'dash' || container === 'hls') && duration !== undefined;
}

/** A channel that comes as one file, and ends only with its connection. A playlist says itself when a channel is over. */
export function isEndless({ container, isLive = false }: FilmContents): boolean {
  return isLive && container !== 'dash' && container !== 'hls';
}

/** Without the fields of which a file or its host says nothing: also an empty text is no title. */
export function statedFields<Fields extends object>(
  fields: Fields,
): { [Name in keyof Fields]?: NonNullable<Fields[Name]> } {
  return Object.fromEntries(
    Object.entries(fields).filter(([, value]) => value !== undefined && value !== null && value !== ''),
  ) as never;
}

/** When the cues of a text track begin and how long they last, in milliseconds. */
export interface CueTimes {
  starts: number[];
  durations: number[];
}

/** A time as the lines of a text track write it: "1:02:03.50", or without the hours. */
export function clockSeconds(clock: string): number {
  return clock.split(':').reduce((total, part) => total * 60 + Number(part), 0);
}

type StreamPlan = { stream: number; convert: boolean };

export interface FeedRequest {
  /** Seconds into the film. */
  start: number;
  video?: StreamPlan;
  /** With the second at which its sound begins, where that is known: often only the page has seen it. */
  audio?: StreamPlan & { start?: number };
  /** A bitmap subtitle stream to draw into the picture; the video must be converted for it. */
  burn?: number;
  /** Milliseconds by which it is drawn later. */
  burnDelayMs?: number;
  /** A converted picture comes at half its width and height, which costs a slow computer less. */
  isHalved?: boolean;
}

/** A converted picture begins at the very moment asked for, which must not lie behind the page's own. */
export const CONVERSION_LEAD_S = 0.2;

/** Times in the feed's media are this many seconds late, so that none is below zero. */
export const FEED_SHIFT_S = 10;

/** The feed is a row of frames: a kind (one byte), a length (four bytes, big-endian) and as many bytes. */
export const FEED_FRAME = { media: 0, message: 1 } as const;
export const FEED_HEAD_BYTES = 5;

export type FeedMessage =
  /** A line of a text track as an ASS file has it; the lines before the first event are its header. */
  | { kind: 'cue'; stream: number; line: string }
  | { kind: 'log'; text: string }
  /** The last message. A feed that ends without it broke off. */
  | { kind: 'end'; failed: boolean };
