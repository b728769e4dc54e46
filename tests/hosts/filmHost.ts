import { execFile } from 'node:child_process';
import { mkdtemp, rm, stat } from 'node:fs/promises';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { basename, extname, join } from 'node:path';
import { promisify } from 'node:util';
import { findProgram } from '../../server/findProgram.mjs';
import { sendFilm } from './films';

export const LONG_FILM_S = 900;
const LOOP_S = 10;
/** The add-on lists the episodes of series whose ids begin with this. */
export const LISTED_SERIES = 'tt98';

export type FilmHost = Awaited<ReturnType<typeof startFilmHost>>;

/** Makes a film of 15 minutes: an MP4 that the browser can play, and a Matroska file whose AC-3 audio it can't. */
async function makeLongFilms(folder: string, size: string): Promise<void> {
  const ffmpeg = (line: string) =>
    promisify(execFile)(findProgram('ffmpeg')!, `-loglevel error ${line}`.split(' '), { cwd: folder });
  const sources = `-f lavfi -i testsrc2=s=${size}:r=24:d=${LOOP_S} -f lavfi -i sine=440:d=${LOOP_S}`;
  const picture = '-c:v libx264 -preset ultrafast -crf 35 -g 48 -pix_fmt yuv420p';
  await ffmpeg(`${sources} ${picture} -c:a aac loop.mp4 ${picture} -c:a ac3 loop.mkv`);
  const looped = `-stream_loop ${LONG_FILM_S / LOOP_S - 1} -i`;
  await ffmpeg(`${looped} loop.mp4 -c copy -movflags +faststart film.mp4`);
  await ffmpeg(`${looped} loop.mkv -c copy film.mkv`);
  await ffmpeg('-i loop.mp4 -t 4 -c copy clip.mp4');
}

/** A series with two episodes. The second one came out yesterday. */
function seriesWithId(id: string) {
  const videos = [2, 1].map((daysAgo, at) => ({
    id: `${id}:1:${at + 1}`,
    season: 1,
    episode: at + 1,
    released: new Date(Date.now() - daysAgo * 86_400_000).toISOString(),
  }));
  return { id, type: 'series', name: id, videos };
}

/** An add-on with configurable sources, and the host of their films. Each link contains a ticket, which can expire. */
export async function startFilmHost(size = '320x180') {
  const folder = await mkdtemp(join(tmpdir(), 'kinzo-long-films-'));
  await makeLongFilms(folder, size);
  const mp4Bytes = (await stat(join(folder, 'film.mp4'))).size;
  const manifest = {
    id: 'test.film-host',
    version: '1.0.0',
    name: 'Film Host',
    resources: ['stream', { name: 'meta', types: ['series'], idPrefixes: [LISTED_SERIES] }],
    types: ['movie', 'series'],
    catalogs: [],
  };
  const atRest = () => ({
    /** Names of the offered files. The extension decides whether it is the MP4 or Matroska film. */
    files: [] as string[],
    ticket: 1,
    /** Files that return 404 even with a valid ticket. */
    gone: [] as string[],
    /** The share of the MP4 file after which the host stops sending. */
    silentFrom: Number.POSITIVE_INFINITY,
    /** Whether the host closes connections instead of responding. */
    isDown: false,
    /** Whether every response is a login page. */
    wantsLogin: false,
    /** Whether the host refuses a second connection. A closed one still counts for a second. */
    allowsOne: false,
    /** Whether links redirect to a new address each time. */
    redirects: false,
    /** Whether links lead to a clip of four seconds, as with "Limit reached". */
    sendsClip: false,
    /** How many requests the add-on answers in a minute. */
    maxPerMinute: Number.POSITIVE_INFINITY,
    /** Times of all requests to the add-on, except for its manifest. */
    addonRequests: [] as number[],
    streamRequests: 0,
    /** Names of all requested files, oldest first. */
    fileRequests: [] as string[],
  });
  const state = atRest();
  let isTaken = false;

  function isAtLimit(): boolean {
    state.addonRequests.push(Date.now());
    return state.addonRequests.filter((time) => time > Date.now() - 60_000).length > state.maxPerMinute;
  }

  /** Counts a connection until a second after it has closed. */
  function take(response: ServerResponse): void {
    isTaken = true;
    response.once('close', () => setTimeout(() => (isTaken = false), 1000));
  }

  const server = createServer((request, response) => {
    if (state.isDown) return void request.socket.destroy();
    if (state.wantsLogin) return void response.setHeader('content-type', 'text/html').end('<!doctype html>Sign in');
    const { pathname, searchParams } = new URL(request.url ?? '/', 'http://x');
    const name = pathname.slice(1);
    if (name === 'manifest.json') return void response.end(JSON.stringify(manifest));
    if (/^(meta|stream)\//.test(name) && isAtLimit()) return void response.writeHead(429).end();
    if (name.startsWith('meta/'))
      return void response.end(JSON.stringify({ meta: seriesWithId(basename(name, '.json')) }));
    if (name.startsWith('stream/')) {
      state.streamRequests += 1;
      const streams = state.files.map((title) => ({ name: 'Film Host', title, url: linkOf(title) }));
      return void response.end(JSON.stringify({ streams }));
    }
    state.fileRequests.push(name);
    if (state.gone.includes(name) || Number(searchParams.get('ticket')) !== state.ticket) response.writeHead(404).end();
    else if (state.redirects && !searchParams.has('server'))
      response.writeHead(302, { location: `${linkOf(name)}&server=${state.fileRequests.length}` }).end();
    else if (state.allowsOne && isTaken) response.writeHead(403).end();
    else {
      if (state.allowsOne) take(response);
      const stopAt = Math.floor(state.silentFrom * mp4Bytes);
      const file = state.sendsClip ? 'clip' : 'film';
      void sendFilm(join(folder, `${file}${extname(name)}`), request, response, { stopAt });
    }
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  // Another host name, since the companion remembers for some seconds how many connections each host has allowed.
  const fileAddress = () => (state.allowsOne ? address.replace('127.0.0.1', 'localhost') : address);
  const linkOf = (file: string) => `${fileAddress()}/${file}?ticket=${state.ticket}`;

  return {
    state,
    linkOf,
    /** An entry for an account's add-on list. */
    addon: { id: manifest.id, manifestUrl: `${address}/manifest.json`, manifest },
    reset: () => Object.assign(state, atRest()),
    closeConnections: () => server.closeAllConnections(),
    async stop() {
      server.close().closeAllConnections();
      await rm(folder, { recursive: true, force: true });
    },
  };
}
