import { existsSync } from 'node:fs';
import { mkdir, readdir, rm, stat, utimes, writeFile } from 'node:fs/promises';
import { availableParallelism } from 'node:os';
import { dirname, join } from 'node:path';
import type { Playable } from '../library/playables';
import { toSrt } from '../subtitles/formats';
import { CREDITS_SECONDS, narration, signs, TITLE_SECONDS } from '../subtitles/narration';
import { encodeFile } from './ffmpeg';
import { createFilmQueue } from './filmQueue';
import { composeMusic, type MoodName, moodOf, SAMPLE_RATE } from './score';
import { SHOT_SECONDS, type Shot, shotsOf } from './shots';

export const FORMATS = ['mp4', 'mkv', 'webm', 'hls'] as const;
export type Format = (typeof FORMATS)[number];

/** How many of the most recently watched films are kept. Others can quickly be rendered again. */
const KEPT_FILMS = 40;

export const TEST_CARD_SECONDS = 120;

/** A bit rate instead of a quality, since the add-ons state a film's size before it is rendered. */
const VIDEO = '-c:v libx264 -preset superfast -b:v 430k -profile:v main -pix_fmt yuv420p -g 48 -sc_threshold 0'.split(
  ' ',
);
const AUDIO = '-c:a aac -aac_coder fast -b:a 96k -ar 44100'.split(' ');

export interface FilmStore {
  /** Resolves with the film's file, or its playlist for HLS, once it is rendered. */
  film(film: Playable, format: Format, signal?: AbortSignal): Promise<string>;
  /** A test picture with a running clock and a tone. */
  testCard(format: Format, signal?: AbortSignal): Promise<string>;
}

const filmName = (key: string, format: Format) =>
  format === 'hls' ? `films/${key}-hls/index.m3u8` : `films/${key}.${format}`;

function chapters(film: Playable): string {
  const parts = [
    ['Intro', 0, TITLE_SECONDS],
    ['The Film', TITLE_SECONDS, film.seconds - CREDITS_SECONDS],
    ['Credits', film.seconds - CREDITS_SECONDS, film.seconds],
  ] as const;
  const blocks = parts.map(
    ([name, start, end]) => `[CHAPTER]\nTIMEBASE=1/1\nSTART=${start}\nEND=${end}\ntitle=${name}`,
  );
  return [';FFMETADATA1', `title=${film.title.name}`, ...blocks].join('\n');
}

interface FilmStoreOptions {
  folder: string;
  /** The folder with the drawn images. */
  pictures: string;
  /** For films that nobody is waiting for. Uses half of the processors, with low priority. */
  isPatient?: boolean;
}

export function createFilmStore({ folder, pictures, isPatient = false }: FilmStoreOptions): FilmStore {
  const inTurn = createFilmQueue();
  const inProgress = new Map<string, Promise<string>>();

  /** Runs `work` only once for parallel requests. After an error, the next request tries again. */
  function once(name: string, work: (file: string) => Promise<string>): Promise<string> {
    const file = join(folder, name);
    const underWay = inProgress.get(name);
    if (underWay) return underWay;
    const made = (async () => {
      if (existsSync(file)) {
        await utimes(file, new Date(), new Date()).catch(() => {});
        return file;
      }
      await mkdir(dirname(file), { recursive: true });
      return work(file);
    })().finally(() => inProgress.delete(name));
    inProgress.set(name, made);
    return made;
  }

  /** Looped music of the given length, with a fade-out. Films with the same mood and length share it. */
  const score = (mood: MoodName, seconds: number) =>
    once(`scores/${mood}-${seconds}.m4a`, async (file) => {
      const music = await composeMusic(mood);
      const source = ['-f', 's16le', '-ar', String(SAMPLE_RATE), '-ac', '2', '-i', 'pipe:0'];
      const frames = music.length / 2;
      // The loop must be finite: ffmpeg 4.1 buffers the whole loop in memory before it applies `-t`.
      const repeats = Math.ceil((seconds * SAMPLE_RATE) / frames);
      const shape = `aloop=loop=${repeats}:size=${frames},afade=t=out:st=${seconds - 5}:d=5`;
      return encodeFile(file, [...source, '-af', shape, '-t', String(seconds), ...AUDIO], {
        input: new Uint8Array(music.buffer),
        isPatient,
      });
    });

  const shot = ({ name, inputs, filter }: Shot) =>
    once(`shots/${name}.mp4`, (file) => {
      const sources = inputs.flatMap((input) => ['-i', input]);
      const length = ['-t', String(SHOT_SECONDS), '-threads', '2'];
      return encodeFile(
        file,
        [...sources, '-filter_complex', `${filter},setsar=1,format=yuv420p`, ...length, ...VIDEO],
        {
          isPatient,
        },
      );
    });

  /** Renders all shots, several in parallel, and returns their files in order. */
  async function shots(list: Shot[]): Promise<string[]> {
    const files: string[] = [];
    const processors = availableParallelism();
    const atOnce = isPatient ? Math.ceil(processors / 2) : Math.max(2, processors - 1);
    let next = 0;
    const worker = async () => {
      for (let index = next++; index < list.length; index = next++) files[index] = await shot(list[index]!);
    };
    await Promise.all(Array.from({ length: atOnce }, worker));
    return files;
  }

  async function forgetOldFilms(): Promise<void> {
    const names = (await readdir(join(folder, 'films'))).filter((name) => !name.startsWith('.'));
    const ages = await Promise.all(
      names.map(async (name) => ({ name, at: (await stat(join(folder, 'films', name))).mtimeMs })),
    );
    const old = ages.sort((a, b) => b.at - a.at).slice(KEPT_FILMS);
    await Promise.all(old.map(({ name }) => rm(join(folder, 'films', name), { recursive: true, force: true })));
  }

  /** Joins the shots and adds the music. */
  async function joinShots(file: string, files: string[], film: Playable, output: string[]): Promise<string> {
    const music = await score(moodOf(film.title), film.seconds);
    // Keeps a file that another process has made in the meantime, since it may already be playing.
    if (existsSync(file)) return file;
    const list = files.map((path) => `file 'file:${path.replaceAll("'", "'\\''")}'`).join('\n');
    const pictures = ['-f', 'concat', '-safe', '0', '-protocol_whitelist', 'file,pipe', '-i', 'pipe:0'];
    const both = ['-i', music, '-map', '0:v', '-map', '1:a', '-c', 'copy', '-t', String(film.seconds)];
    await encodeFile(file, [...pictures, ...both, '-metadata', `title=${film.title.name}`, ...output], {
      input: new TextEncoder().encode(list),
      isPatient,
    });
    await forgetOldFilms();
    return file;
  }

  const mp4 = (film: Playable) =>
    once(filmName(film.key, 'mp4'), async (file) => {
      const music = score(moodOf(film.title), film.seconds);
      const [files] = await Promise.all([shots(shotsOf(film, pictures)), music]);
      return joinShots(file, files, film, ['-movflags', '+faststart']);
    });

  /** Renders a film with two audio tracks, three subtitle tracks and chapters. */
  const mkv = (film: Playable) =>
    once(filmName(film.key, 'mkv'), async (file) => {
      const other = moodOf(film.title) === 'calm' ? 'wonder' : 'calm';
      const [video, second] = await Promise.all([mp4(film), score(other, film.seconds)]);
      const extras = join(folder, 'films', `.${film.key}-${process.pid}`);
      await mkdir(extras, { recursive: true });
      const texts = [
        ['eng', 'Full', toSrt(narration(film.key, film.seconds, 'eng'))],
        ['eng', 'Signs & Songs', toSrt(signs(film.title.name, film.seconds))],
        ['fre', 'Complet', toSrt(narration(film.key, film.seconds, 'fre'))],
      ] as const;
      const paths = texts.map((_, index) => join(extras, `${index}.srt`));
      await Promise.all(texts.map(([, , text], index) => writeFile(paths[index]!, text)));
      await writeFile(join(extras, 'chapters.txt'), chapters(film));
      const sources = ['-i', video, '-i', second, ...paths.flatMap((path) => ['-i', path])];
      const maps = ['0:v', '0:a', '1:a', '2', '3', '4'].flatMap((stream) => ['-map', stream]);
      const names = texts.flatMap(([language, name], index) => [
        `-metadata:s:s:${index}`,
        `language=${language}`,
        `-metadata:s:s:${index}`,
        `title=${name}`,
      ]);
      const voices = ['-metadata:s:a:0', 'language=eng', '-metadata:s:a:1', 'language=fre'];
      const meta = ['-f', 'ffmetadata', '-i', join(extras, 'chapters.txt'), '-map_metadata', '5', '-map_chapters', '5'];
      const output = ['-c', 'copy', '-c:s', 'srt', ...voices, ...names, '-disposition:s:0', 'default'];
      await encodeFile(file, [...sources, ...meta, ...maps, ...output, '-t', String(film.seconds)]);
      await rm(extras, { recursive: true, force: true });
      return file;
    });

  /**
   * VP9 is slow to encode, so the middle of the film repeats a single shot. Each encoder has one thread: on a busy
   * machine, several threads can wait for each other forever.
   */
  const webm = (film: Playable) =>
    once(filmName(film.key, 'webm'), async (file) => {
      const list = shotsOf(film, pictures);
      const parts = [list[0]!, list[1]!, list.at(-1)!].map((part) =>
        once(`shots/${part.name}.webm`, async (to) => {
          const video = '-an -vf scale=640:-2 -c:v libvpx-vp9 -deadline realtime -cpu-used 8 -b:v 500k -threads 1';
          return encodeFile(to, ['-i', await shot(part), ...video.split(' ')], { isPatient });
        }),
      );
      const [opening, middle, credits] = await Promise.all(parts);
      const order = [opening!, ...list.slice(2).map(() => middle!), credits!];
      return joinShots(file, order, film, ['-c:a', 'libopus', '-b:a', '80k']);
    });

  const hls = (name: string, source: () => Promise<string>) =>
    once(filmName(name, 'hls'), async (file) => {
      const cut = '-c copy -f hls -hls_time 6 -hls_playlist_type vod -hls_segment_type mpegts'.split(' ');
      return encodeFile(file, ['-i', await source(), ...cut, '-hls_segment_filename', join(dirname(file), '%03d.ts')]);
    });

  const card = (ending: Exclude<Format, 'hls'>) =>
    once(filmName('test-card', ending), (file) => {
      const picture = ['-f', 'lavfi', '-i', 'testsrc2=s=480x270:r=12'];
      const tone = ['-f', 'lavfi', '-i', 'sine=f=440:beep_factor=4'];
      const codecs = {
        mp4: [...VIDEO, ...AUDIO, '-g', '24', '-movflags', '+faststart'],
        mkv: [...VIDEO, ...AUDIO, '-g', '24'],
        webm: '-c:v libvpx-vp9 -deadline realtime -cpu-used 8 -b:v 400k -threads 1 -c:a libopus'.split(' '),
      };
      return encodeFile(file, [...picture, ...tone, '-t', String(TEST_CARD_SECONDS), ...codecs[ending]]);
    });

  /** Films that exist already don't wait in the queue. */
  function queued(key: string, format: Format, get: () => Promise<string>, signal: AbortSignal | undefined) {
    return existsSync(join(folder, filmName(key, format))) ? get() : inTurn(get, signal);
  }

  return {
    film(film, format, signal) {
      const get = () => (format === 'hls' ? hls(film.key, () => mp4(film)) : { mp4, mkv, webm }[format](film));
      return queued(film.key, format, get, signal);
    },
    testCard(format, signal) {
      const get = () => (format === 'hls' ? hls('test-card', () => card('mp4')) : card(format));
      return queued('test-card', format, get, signal);
    },
  };
}
