// Reads the subtitles of HLS films, which ffmpeg ignores.
import { setTimeout as wait } from 'node:timers/promises';
import { fetchExternal } from '../../externalHttp';
import { createIdleTimeout } from '../../idleTimeout';
import type { Film } from '../film';
import { withinLimit } from '../filmHost';
import { readText } from '../ranges';
import { type FilmText, parseClockTime } from '../wire';
import { readAttributes } from './hls';

/** Number of the first subtitle track, so high that it never equals one of ffmpeg's stream indexes. */
const FIRST_STREAM = 10_000;
const MAX_BYTES = 4 * 1024 * 1024;
const TIMEOUT_MS = 15_000;
const MAX_RENDITIONS = 200;
/** Number of segments that load at once. The others follow one by one, since many hosts limit the number of requests. */
const FIRST_SEGMENTS = 6;
const INTERVAL_MS = 500;

type LoadedText = { url: string; text: string };

/** Returns null on failure, since the film plays without subtitles too. */
async function read(film: Film, address: string, base: string, signal: AbortSignal): Promise<LoadedText | null> {
  try {
    const url = new URL(address, base).href;
    const request = { url, headers: film.headersFor(url), cookies: film.cookies, timeoutMs: TIMEOUT_MS, signal };
    const response = await withinLimit(film, () => fetchExternal(request), signal);
    const idleTimeout = createIdleTimeout(response.body);
    idleTimeout.start();
    const text = await readText(response.body, MAX_BYTES, idleTimeout.start).finally(idleTimeout.end);
    return response.status === 200 ? { url: response.url, text } : null;
  } catch {
    return null;
  }
}

const linesOf = (text: string) => text.split(/\r?\n/).map((line) => line.trim());

/** The attributes of a master playlist's subtitle tracks. */
function renditionsOf(master: LoadedText | null | undefined): Record<string, string>[] {
  return linesOf(master?.text ?? '')
    .filter((line) => line.startsWith('#EXT-X-MEDIA:'))
    .slice(0, MAX_RENDITIONS)
    .map((line) => readAttributes(line.slice('#EXT-X-MEDIA:'.length)))
    .filter(({ TYPE, URI }) => TYPE === 'SUBTITLES' && URI);
}

export function listPlaylistTexts({ playlists }: Film): FilmText[] {
  return renditionsOf(playlists.master).map(({ LANGUAGE, NAME, DEFAULT, FORCED, CHARACTERISTICS = '' }, index) => ({
    stream: FIRST_STREAM + index,
    codec: 'webvtt',
    language: LANGUAGE || undefined,
    title: NAME || undefined,
    isDefault: DEFAULT === 'YES',
    isForced: FORCED === 'YES',
    isHearingImpaired: CHARACTERISTICS.includes('describes-music-and-sound'),
    isBitmap: false,
  }));
}

/** Yields all cues of a track as ASS events: first those from `start` on, which are needed first, then the others. */
export async function* readPlaylistText(
  film: Film,
  stream: number,
  start: number,
  signal: AbortSignal,
  firstTime = 0,
): AsyncGenerator<string> {
  const readTrack = (master: LoadedText | null | undefined) => {
    const address = renditionsOf(master)[stream - FIRST_STREAM]?.URI;
    return master && address ? read(film, address, master.url, signal) : null;
  };
  const { href } = film.source;
  // The links of the loaded master playlist may have expired.
  const playlist = (await readTrack(film.playlists.master)) ?? (await readTrack(await read(film, href, href, signal)));
  if (!playlist) return;
  const coming: string[] = [];
  const past: string[] = [];
  let end = 0;
  for (const line of linesOf(playlist.text)) {
    if (line.startsWith('#EXTINF:')) end += Number.parseFloat(line.slice('#EXTINF:'.length)) || 0;
    else if (line && !line.startsWith('#')) (end > start ? coming : past).push(line);
  }
  const segments = coming.concat(past);
  for (let count = FIRST_SEGMENTS; segments.length > 0 && !signal.aborted; count = 1) {
    const asked = segments.splice(0, count).map((segment) => read(film, segment, playlist.url, signal));
    for (const segment of asked) yield eventsOf((await segment)?.text ?? '', firstTime);
    if (segments.length > 0) await wait(INTERVAL_MS, undefined, { signal }).catch(() => {});
  }
}

const ENTITIES: Record<string, string> = { amp: '&', lt: '<', gt: '>', nbsp: ' ', lrm: '\u200e', rlm: '\u200f' };

function clockOf(time: number): string {
  const all = Math.max(0, Math.round(time * 100));
  const [minutes, rest] = [Math.floor(all / 6000), (all % 6000) / 100];
  return `${Math.floor(minutes / 60)}:${String(minutes % 60).padStart(2, '0')}:${rest.toFixed(2).padStart(5, '0')}`;
}

/**
 * Converts WebVTT to ASS events. `firstTime` is the video's first timestamp, in seconds. It is subtracted from cue
 * times that are given as timestamps of the video.
 */
export function eventsOf(webVtt: string, firstTime: number): string {
  const [header = '', ...blocks] = linesOf(webVtt)
    .join('\n')
    .split(/\n{2,}/);
  const ticks = /MPEGTS:(\d+)/.exec(header)?.[1];
  const shift = ticks
    ? Number(ticks) / 90_000 - parseClockTime(/LOCAL:([\d:.]+)/.exec(header)?.[1] ?? '0') - firstTime
    : 0;
  return blocks
    .flatMap((block) => {
      const [, from, to, settings = '', words = ''] =
        /^([\d:.]+)[ \t]+-->[ \t]+([\d:.]+)(?![\d:.])(.*)\n([\s\S]*)/m.exec(block) ?? [];
      if (!from || !to) return [];
      const times = [from, to].map((clock) => clockOf(parseClockTime(clock) + shift));
      // `line` is a line number from the top or a percentage of the video's height. "\an8" shows the cue at the top.
      const [, line = '100', isShare] = /line:(\d+)[\d.]*(%)?/.exec(settings) ?? [];
      const place = Number(line) < (isShare ? 50 : 8) ? '{\\an8}' : '';
      const text = words
        .trim()
        .replace(/<[^<>]*>/g, '')
        .replace(/&(amp|lt|gt|nbsp|lrm|rlm);/g, (_all, name: string) => ENTITIES[name] ?? '')
        .replaceAll('\n', '\\N');
      return `Dialogue: 0,${times.join(',')},Default,,0,0,0,,${place}${text}\n`;
    })
    .join('');
}
