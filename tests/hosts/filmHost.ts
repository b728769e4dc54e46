import { execFile } from 'node:child_process';
import { mkdtemp, rm, stat } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { extname, join } from 'node:path';
import { promisify } from 'node:util';
import { findProgram } from '../../server/findProgram.mjs';
import { sendFilm } from './films';

export const LONG_FILM_S = 900;
const LOOP_S = 10;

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
    resources: ['stream'],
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
    streamRequests: 0,
    /** Names of all requested files, oldest first. */
    fileRequests: [] as string[],
  });
  const state = atRest();

  const server = createServer((request, response) => {
    if (state.isDown) return void request.socket.destroy();
    if (state.wantsLogin) return void response.setHeader('content-type', 'text/html').end('<!doctype html>Sign in');
    const { pathname, searchParams } = new URL(request.url ?? '/', 'http://x');
    const name = pathname.slice(1);
    if (name === 'manifest.json') return void response.end(JSON.stringify(manifest));
    if (name.startsWith('stream/')) {
      state.streamRequests += 1;
      const streams = state.files.map((title) => ({ name: 'Film Host', title, url: linkOf(title) }));
      return void response.end(JSON.stringify({ streams }));
    }
    state.fileRequests.push(name);
    if (state.gone.includes(name) || Number(searchParams.get('ticket')) !== state.ticket) response.writeHead(404).end();
    else {
      const stopAt = Math.floor(state.silentFrom * mp4Bytes);
      void sendFilm(join(folder, `film${extname(name)}`), request, response, { stopAt });
    }
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const linkOf = (file: string) => `${address}/${file}?ticket=${state.ticket}`;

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
