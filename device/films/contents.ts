import type { Film } from './film';
import { type InputKind, inputArguments } from './input';
import { listPlaylistTexts } from './playlists/playlistTexts';
import { returnsSameStart } from './ranges';
import { type FilmContents, type ProbeFailure, parseClockTime } from './wire';

const BITMAP_CODECS = new Set(['hdmv_pgs_subtitle', 'dvd_subtitle', 'dvb_subtitle', 'xsub']);
/**
 * Only codecs that ffmpeg can decode. Text tracks are converted together with the video, so an unsupported one would
 * end both.
 */
export const TEXT_CODECS = new Set([
  'ass',
  'ssa',
  'subrip',
  'srt',
  'mov_text',
  'webvtt',
  'text',
  'microdvd',
  'subviewer',
]);

/**
 * Shorter video tracks are covers, which some tools store as an ordinary track. Covers are often higher than the film,
 * and would be played instead.
 */
const MIN_VIDEO_S = 1;

interface ProbedStream {
  index: number;
  id?: string;
  codec_type?: string;
  codec_name?: string;
  start_time?: string;
  duration?: string;
  profile?: string;
  level?: number;
  width?: number;
  height?: number;
  pix_fmt?: string;
  color_transfer?: string;
  channels?: number;
  channel_layout?: string;
  disposition?: Record<string, number>;
  tags?: Record<string, string>;
  side_data_list?: { dv_profile?: number }[];
}

interface Probed {
  streams?: ProbedStream[];
  format?: { format_name?: string; duration?: string; start_time?: string; tags?: Record<string, string> };
  chapters?: { start_time?: string; tags?: Record<string, string> }[];
}

/** Formats whose stated duration is the last timestamp, even if the first one isn't zero. */
const STATES_END = /matroska|mp4|nut|asf/;

/** Returns seconds, or NaN if unknown. */
function readDuration({ streams = [], format = {} }: Probed, firstTime: number): number {
  const stated = Number(format.duration ?? Number.NaN);
  // Matroska files written with libebml state the real length instead.
  const isEnd = STATES_END.test(format.format_name ?? '') && !/libebml/.test(format.tags?.encoder ?? '');
  if (!isEnd || firstTime <= 0 || !(stated > firstTime)) return stated;
  // The streams' durations show whether the header states the last timestamp or the real length.
  const longest = Math.max(0, ...streams.map(({ duration }) => Number(duration) || 0));
  return Math.max(stated - firstTime, Math.min(longest, stated));
}

function readContents(probed: Probed): FilmContents {
  const { streams = [], format = {}, chapters = [] } = probed;
  const isMatroska = format.format_name?.includes('matroska') ?? false;
  const isHls = format.format_name === 'hls';
  const firstTime = Number(format.start_time) || 0;
  const endOf = ({ start_time, duration: length, tags = {} }: ProbedStream) =>
    (tags.DURATION && isMatroska ? parseClockTime(tags.DURATION) : Number(start_time) + Number(length)) - firstTime;
  const ofType = (type: string) => streams.filter((stream) => stream.codec_type === type && stream.codec_name);
  const tag = (stream: ProbedStream, name: string) =>
    Object.entries(stream.tags ?? {}).find(([key]) => key === name || key.startsWith(`${name}-`))?.[1];
  const lengthOf = (stream: ProbedStream) => parseClockTime(tag(stream, 'DURATION') || stream.duration || 'unknown');
  const videos = ofType('video').filter(({ disposition }) => disposition?.attached_pic !== 1);
  const moving = videos.filter((stream) => !(lengthOf(stream) < MIN_VIDEO_S));
  const pictures = moving.length > 0 ? moving : videos;
  const stated = readDuration(probed, firstTime);
  // Ignores subtitles that end after the film. The stated duration includes them, since it is the longest track's.
  const filmEnd = Math.max(...[...pictures, ...ofType('audio')].map(endOf));
  const duration = ofType('subtitle').some((stream) => endOf(stream) > filmEnd) ? Math.min(stated, filmEnd) : stated;
  const span = (stream: ProbedStream) => {
    const start = Number(stream.start_time) - firstTime;
    const end = endOf(stream);
    return { start: start > 0 ? start : undefined, end: end > 0 && end < duration ? end : undefined };
  };
  const common = (stream: ProbedStream) => {
    const { index, codec_name = '', disposition = {}, tags = {} } = stream;
    return {
      stream: index,
      codec: codec_name,
      language: tags.language === 'und' ? undefined : tags.language || undefined,
      // For HLS, ffmpeg stores the track's name as a comment.
      title:
        tags.title || (isHls && tags.comment) || (disposition.visual_impaired === 1 ? 'Audio description' : undefined),
      ...span(stream),
      isDefault: disposition.default === 1,
      isForced: disposition.forced === 1,
      isHearingImpaired: disposition.hearing_impaired === 1,
    };
  };
  return {
    container: format.format_name ?? '',
    duration: duration > 0 ? duration : undefined,
    firstTime,
    video: pictures.map((stream) => ({
      ...common(stream),
      width: stream.width ?? 0,
      height: stream.height ?? 0,
      profile: stream.profile,
      level: stream.level,
      pixelFormat: stream.pix_fmt,
      transfer: stream.color_transfer,
      dolbyVisionProfile: stream.side_data_list?.find((data) => data.dv_profile !== undefined)?.dv_profile,
    })),
    audio: ofType('audio').map((stream) => ({
      ...common(stream),
      channels: stream.channels ?? 0,
      profile: stream.profile,
      layout: stream.channel_layout,
    })),
    text: ofType('subtitle')
      .filter(({ codec_name = '' }) => TEXT_CODECS.has(codec_name) || BITMAP_CODECS.has(codec_name))
      .map((stream) => ({
        ...common(stream),
        isBitmap: BITMAP_CODECS.has(stream.codec_name ?? ''),
        framesTag: tag(stream, 'NUMBER_OF_FRAMES'),
        durationTag: tag(stream, 'DURATION'),
        // Matroska track IDs count from 1, in file order.
        trackId: isMatroska ? stream.index + 1 : stream.id === undefined ? undefined : Number(stream.id),
      })),
    chapters: chapters.map(({ start_time, tags }) => ({
      start: Math.max(0, Number(start_time ?? 0) - firstTime),
      title: tags?.title,
    })),
  };
}

const MAX_OUTPUT = 8 * 1024 * 1024;

/** Returns null if the output was truncated at `MAX_OUTPUT`. */
function parseProbed(output: string): Probed | null {
  try {
    return JSON.parse(output);
  } catch {
    return null;
  }
}

/** `message` is ffprobe's error output. */
export class ProbeError extends Error {
  override name = 'ProbeError';
  constructor(
    readonly reason: ProbeFailure,
    message: string,
  ) {
    super(message);
  }
}

/** Broadcast formats. They count as live unless the film is known to end. */
const BROADCASTS = /^(mpegts|(live_)?flv|mp3|aac)$/;

const UNKNOWN_FORMAT = /Invalid data found/;
/** ffmpeg's complaints about segments with unusual file extensions. */
const ODD_NAMES = /allowed[_ ]\w*extensions|extension_picky/;

export async function probeFilm(film: Film, ffprobe: string): Promise<FilmContents> {
  const probeAs = async (isPlaylist: boolean): Promise<FilmContents> => {
    const probed = probe(film, ffprobe, { isPlaylist }).catch((error: Error) => {
      if (film.isAnalyzedBriefly && UNKNOWN_FORMAT.test(error.message)) {
        // Radio that is joined at an unlucky moment is recognized later.
        film.isAnalyzedBriefly = false;
        return probe(film, ffprobe, { isPlaylist });
      }
      if (!ODD_NAMES.test(error.message)) throw error;
      return probe(film, ffprobe, { isPlaylist, hasOddNames: true });
    });
    const found = await probed.catch(() => null);
    const { playlists } = film;
    if (found?.video.length || !playlists.hasOmittedVariants || playlists.keepsAllVariants) return probed;
    // The host may lack the best variant, so ffprobe gets all of them.
    playlists.keepsAllVariants = true;
    return probeAs(isPlaylist);
  };
  // A URL that looks like a playlist may return a media file, and vice versa.
  const probed = probeAs(film.expectsPlaylist).catch((error: ProbeError) => {
    if (error.reason !== 'unreadable' || film.traffic.now().failure || film.playlists.kind) throw error;
    return probeAs(!film.expectsPlaylist);
  });
  // ffprobe's own error is misleading if the companion has refused a playlist.
  const contents = await probed.finally(() => {
    if (film.playlists.isTooLarge) throw new ProbeError('unreadable', 'The playlists are too large');
  });
  const { container, duration } = contents;
  if (duration) return container === 'hls' ? { ...contents, text: listPlaylistTexts(film) } : contents;
  if (film.playlists.kind) return { ...contents, isLive: true };
  if (!film.hasEnd && film.isListedAsFilm) {
    // On a slow connection `comesAhead` is false even for a recording, which `returnsSameStart` still detects.
    film.isRecording ??=
      (await comesAhead(film, ffprobe, contents)) || (await returnsSameStart(film).catch(() => false));
    return { ...contents, isLive: !film.isRecording };
  }
  if (film.hasEnd) return { ...contents, isLive: false };
  return BROADCASTS.test(container) ? { ...contents, isLive: true } : contents;
}

/** How much of the film `comesAhead` reads: more than the buffer that live hosts send at once on connecting. */
const AHEAD_S = 30;
const AHEAD_WITHIN_MS = 5000;

/** Whether the host sends `AHEAD_S` seconds, or the whole film, faster than real time. A live host can't. */
function comesAhead(film: Film, ffprobe: string, { hasOddNames }: FilmContents): Promise<boolean> {
  const count = ['-v', 'quiet', '-read_intervals', `%+${AHEAD_S}`, '-count_packets', '-show_entries', 'stream=index'];
  const child = film.run(ffprobe, [...count, ...inputArguments(film, { isPlaylist: false, hasOddNames })], 1);
  child.stdio[1]?.on('data', () => {});
  const timer = setTimeout(() => child.kill('SIGKILL'), AHEAD_WITHIN_MS);
  return new Promise((resolve) => {
    child.once('error', () => resolve(false));
    child.once('close', (code) => {
      clearTimeout(timer);
      resolve(code === 0);
    });
  });
}

function probe(film: Film, ffprobe: string, kind: InputKind): Promise<FilmContents> {
  const shown = ['-show_streams', '-show_format', '-show_chapters', '-of', 'json'];
  const child = film.run(ffprobe, ['-v', 'warning', ...shown, ...inputArguments(film, kind)], 2);
  const collect = (index: 1 | 2) => {
    let text = '';
    child.stdio[index]?.on('data', (chunk: Buffer) => {
      if (text.length < MAX_OUTPUT) text += chunk;
    });
    return () => text;
  };
  const output = collect(1);
  const complaints = collect(2);
  return new Promise((resolve, reject) => {
    child.once('error', (error) => reject(new ProbeError('noProgram', error.message)));
    child.once('close', (code) => {
      // ffprobe also reports success if it has refused the segments of some variants.
      const isPartial = !kind.hasOddNames && ODD_NAMES.test(complaints());
      const found = code === 0 && !isPartial ? parseProbed(output()) : null;
      if (!found) {
        const message = film.withoutAddresses(complaints()).trim() || 'The film could not be read';
        return reject(new ProbeError(code === null ? 'crashed' : 'unreadable', message));
      }
      // Deletes estimated durations of videos: ffprobe only uses the audio bit rate, so they are far too long.
      const hasPicture = readContents(found).video.length > 0;
      // DV has a constant bit rate, so its estimate is right.
      const isDv = found.format?.format_name === 'dv';
      if (hasPicture && !isDv && complaints().includes('Estimating duration from bitrate')) {
        for (const part of [found.format, ...(found.streams ?? [])]) delete part?.duration;
      }
      resolve({ ...readContents(found), hasOddNames: kind.hasOddNames });
    });
  });
}
