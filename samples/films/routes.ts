/*
 * Serves rendered films over HTTP and builds live playlists from them. For a film, the extension
 * of the requested name selects a format, the store renders or finds the file, and `sendFile`
 * delivers it. A live channel keeps no state: its playlist follows from the clock alone, so
 * clients asking at the same moment get the same one. Its segment lines point to paths under
 * /films, in the key and name form that `filmRoutes` takes.
 */
import { join } from 'node:path';
import { type Context, Hono } from 'hono';
import { type Playable, playable } from '../library/playables';
import { sendFile } from '../ranges';
import { FfmpegMissingError } from './ffmpeg';
import { type FilmStore, FORMATS, type Format, TEST_CARD_SECONDS } from './filmStore';
import { keepAliveDuring } from './keepAliveDuring';

const TYPES: Record<Exclude<Format, 'hls'>, string> = {
  mp4: 'video/mp4',
  mkv: 'video/x-matroska',
  webm: 'video/webm',
};
const PLAYLIST = 'application/vnd.apple.mpegurl';

/**
 * Turns a key from the URL into a playable's id: "tt1-s01e02" becomes "tt1:1:2", since `Number`
 * drops the leading zeros. A key without a matching episode part is looked up by the text before
 * its first hyphen.
 */
function filmOf(key: string): Playable | null {
  const [id = '', part] = key.split('-');
  const numbers = /^s(\d+)e(\d+)$/.exec(part ?? '');
  return playable(numbers ? `${id}:${Number(numbers[1])}:${Number(numbers[2])}` : id, Date.now());
}

/** Serves each film under any file name, whose extension selects the format. */
export function filmRoutes(store: FilmStore): Hono {
  const app = new Hono();
  app.onError((error, context) => {
    // A missing ffmpeg is answered with 501 and not logged, nor are errors of requests that the
    // client has given up.
    if (!(error instanceof FfmpegMissingError || context.req.raw.signal.aborted)) console.error(error.message);
    return context.text(error.message, error instanceof FfmpegMissingError ? 501 : 500);
  });

  const fileOf = (context: Context, key: string, format: Format): Promise<string> | null => {
    const { signal } = context.req.raw;
    if (key === 'test-card') return keepAliveDuring(context, store.testCard(format, signal));
    const film = filmOf(key);
    return film ? keepAliveDuring(context, store.film(film, format, signal)) : null;
  };

  const respond = async (context: Context, key: string, name: string) => {
    // Without a dot, `lastIndexOf` gives -1 and the whole name counts as the ending.
    const ending = name.slice(name.lastIndexOf('.') + 1);
    if (ending === 'm3u8' || ending === 'ts') {
      const playlist = await fileOf(context, key, 'hls');
      // Segments also wait for the playlist, as they exist only once the film is cut. Only names
      // of the form that the store's "%03d.ts" gives up to 999 are accepted, so a name can't lead
      // to another folder.
      if (!playlist || (ending === 'ts' && !/^\d{3}\.ts$/.test(name))) return context.notFound();
      if (ending === 'm3u8') return sendFile(context, playlist, PLAYLIST);
      return sendFile(context, join(playlist, '..', name), 'video/mp2t');
    }
    const format = FORMATS.find((one) => one === ending);
    // "hls" is in `FORMATS` but is no file extension, so a name ending in it is not found.
    const file = format && format !== 'hls' ? await fileOf(context, key, format) : null;
    return file && format ? sendFile(context, file, TYPES[format as 'mp4']) : context.notFound();
  };

  app.get('/:key/:name', (context) => respond(context, context.req.param('key'), context.req.param('name')));
  return app;
}

const SEGMENT_SECONDS = 6;
const WINDOW = 5;
/** Each channel repeats its films in this order. */
const PROGRAMMES: Record<string, { keys: string[]; seconds: number }> = {
  slow: { keys: ['tt9910022', 'tt9910002', 'tt9910003', 'tt9910009'], seconds: 180 },
  test: { keys: ['test-card'], seconds: TEST_CARD_SECONDS },
};

/** A live playlist, whose segments depend on the current time. */
export function livePlaylist(channel: string, now: number): { key: string; playlist: string } | null {
  const programme = PROGRAMMES[channel];
  if (!programme) return null;
  // The length must be a multiple of six seconds, or segment numbers become fractions. 180 seconds
  // make 30 pieces.
  const pieces = programme.seconds / SEGMENT_SECONDS;
  // Segments are counted from the epoch, and the window ends just before the current one. At 6000
  // seconds, the current index is 1000 and `first` is 995, which is piece 5 of the second film in
  // "slow".
  const first = Math.floor(now / 1000 / SEGMENT_SECONDS) - WINDOW;
  const filmAt = (index: number) => programme.keys[Math.floor(index / pieces) % programme.keys.length]!;
  const lines = Array.from({ length: WINDOW }, (_, offset) => {
    const index = first + offset;
    const piece = index % pieces;
    // Timestamps start again with each film, which players must be told.
    const cut = piece === 0 ? '#EXT-X-DISCONTINUITY\n' : '';
    return `${cut}#EXTINF:${SEGMENT_SECONDS}.0,\n/films/${filmAt(index)}/${String(piece).padStart(3, '0')}.ts`;
  });
  // The discontinuity sequence counts the film starts that have left the window. With 30 pieces, a
  // `first` of 990 gives 33, as the start at 990 is still listed; 991 gives 34.
  const head = [
    '#EXTM3U',
    '#EXT-X-VERSION:3',
    `#EXT-X-TARGETDURATION:${SEGMENT_SECONDS}`,
    `#EXT-X-MEDIA-SEQUENCE:${first}`,
    `#EXT-X-DISCONTINUITY-SEQUENCE:${Math.ceil(first / pieces)}`,
  ];
  return { key: filmAt(first + WINDOW - 1), playlist: [...head, ...lines, ''].join('\n') };
}

export function liveRoutes(): Hono {
  const app = new Hono();
  app.get('/:channel/index.m3u8', (context) => {
    const live = livePlaylist(context.req.param('channel'), Date.now());
    if (!live) return context.notFound();
    return context.body(live.playlist, 200, { 'content-type': PLAYLIST, 'cache-control': 'no-cache' });
  });
  return app;
}
