import type { Film } from './film';
import { listPlaylistTexts } from './playlistTexts';
import type { FilmContents } from './wire';

/** ffmpeg reads the film from the companion alone; "crypto" opens the encrypted segments of some playlists. */
export function inputOptions(hasOddNames = false): string[] {
  return ['-protocol_whitelist', 'http,tcp,crypto', ...(hasOddNames ? ['-extension_picky', '0'] : [])];
}

const BITMAP_CODECS = new Set(['hdmv_pgs_subtitle', 'dvd_subtitle', 'dvb_subtitle', 'xsub']);
/** Only those that ffmpeg can read: every text track comes along with the picture, and one that it can't ends both. */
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

interface ProbedStream {
  index: number;
  id?: string;
  codec_type?: string;
  codec_name?: string;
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

export interface Probed {
  streams?: ProbedStream[];
  format?: { format_name?: string; duration?: string; start_time?: string };
  chapters?: { start_time?: string; tags?: Record<string, string> }[];
}

/** Keeps what is known: a field without a value stays away. */
function known<T extends object>(fields: T): { [K in keyof T]?: NonNullable<T[K]> } {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined && value !== '')) as never;
}

export function readContents({ streams = [], format = {}, chapters = [] }: Probed): FilmContents {
  const isMatroska = format.format_name?.includes('matroska') ?? false;
  const common = ({ index, codec_name = '', disposition = {}, tags = {} }: ProbedStream) => {
    const language = tags.language === 'und' ? undefined : tags.language;
    return {
      stream: index,
      codec: codec_name,
      ...known({ language, title: tags.title }),
      isDefault: disposition.default === 1,
      isForced: disposition.forced === 1,
      isHearingImpaired: disposition.hearing_impaired === 1,
    };
  };
  const tag = (stream: ProbedStream, name: string) =>
    Object.entries(stream.tags ?? {}).find(([key]) => key === name || key.startsWith(`${name}-`))?.[1];
  const ofType = (type: string) => streams.filter((stream) => stream.codec_type === type && stream.codec_name);
  const duration = Number(format.duration ?? Number.NaN);
  return {
    container: format.format_name ?? '',
    ...(duration > 0 ? { duration } : {}),
    firstTime: Number(format.start_time) || 0,
    video: ofType('video')
      .filter((stream) => stream.disposition?.attached_pic !== 1)
      .map((stream) => ({
        ...common(stream),
        width: stream.width ?? 0,
        height: stream.height ?? 0,
        ...known({
          profile: stream.profile,
          level: stream.level,
          pixelFormat: stream.pix_fmt,
          transfer: stream.color_transfer,
          dolbyVisionProfile: stream.side_data_list?.find((data) => data.dv_profile !== undefined)?.dv_profile,
        }),
      })),
    audio: ofType('audio').map((stream) => ({
      ...common(stream),
      channels: stream.channels ?? 0,
      ...known({ profile: stream.profile, layout: stream.channel_layout }),
    })),
    text: ofType('subtitle')
      .filter(({ codec_name = '' }) => TEXT_CODECS.has(codec_name) || BITMAP_CODECS.has(codec_name))
      .map((stream) => ({
        ...common(stream),
        isBitmap: BITMAP_CODECS.has(stream.codec_name ?? ''),
        ...known({
          framesTag: tag(stream, 'NUMBER_OF_FRAMES'),
          durationTag: tag(stream, 'DURATION'),
          // Matroska numbers its tracks from 1, in the order in which they stand in the file.
          trackId: isMatroska ? stream.index + 1 : stream.id === undefined ? undefined : Number(stream.id),
        }),
      })),
    chapters: chapters.map(({ start_time, tags }) => ({
      start: Number(start_time ?? 0),
      ...known({ title: tags?.title }),
    })),
  };
}

const MAX_OUTPUT = 8 * 1024 * 1024;

/** Null for an output that was cut at its cap. */
function parseProbed(output: string): Probed | null {
  try {
    return JSON.parse(output);
  } catch {
    return null;
  }
}

/** Looks into the film; rejects with ffprobe's own words when it can't. */
export async function probeFilm(film: Film, ffprobe: string, address: string): Promise<FilmContents> {
  const contents = await probe(film, ffprobe, address, false).catch((error: Error) => {
    if (!/allowed_\w*extensions|extension_picky/.test(error.message)) throw error;
    return probe(film, ffprobe, address, true);
  });
  return contents.container === 'hls' && contents.duration
    ? { ...contents, text: await listPlaylistTexts(film) }
    : contents;
}

function probe(film: Film, ffprobe: string, address: string, hasOddNames: boolean): Promise<FilmContents> {
  const child = film.run(
    ffprobe,
    [
      '-v',
      'error',
      ...inputOptions(hasOddNames),
      '-show_streams',
      '-show_format',
      '-show_chapters',
      '-of',
      'json',
      address,
    ],
    2,
  );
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
    child.once('error', reject);
    child.once('close', (code) => {
      const found = code === 0 ? parseProbed(output()) : null;
      if (found) resolve({ ...readContents(found), ...(hasOddNames ? { hasOddNames } : {}) });
      else reject(new Error(film.withoutAddresses(complaints()).trim() || 'The film could not be read'));
    });
  });
}
