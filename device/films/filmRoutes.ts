import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { PassThrough, Readable } from 'node:stream';
import { type Context, Hono } from 'hono';
import { fileOfProgram } from '../../server/findProgram.mjs';
import { sendStream } from '../sendStream';
import { type ProbeError, probeFilm } from './contents';
import { readCueTimes } from './cueTimes';
import { startFeed, startTextStream } from './feed';
import { featuresOf } from './feedArguments';
import { Film } from './film';
import { type PlaylistMark, splitPlaylistMark } from './playlists/playlists';
import { readPlaylistText } from './playlists/playlistTexts';
import { returnsSameStart, serveFilmRange } from './ranges';
import type { ContentsRequest, CueTimes, FeedRequest, FilmOpened, FilmRequest } from './wire';

const TRAFFIC_INTERVAL_MS = 1000;
/**
 * How long the local copy and the contents of a closed film are kept. After a failure, the app reopens the film,
 * possibly with the other one of its two player engines. Later, the same URL may lead to another file.
 */
const KEEP_FILE_MS = 10_000;
/** The contents of a shorter file aren't kept, since the film may soon replace a clip such as "Being downloaded". */
const MIN_KEPT_S = 180;

interface FilmsOptions {
  /** The folder of the user's data. */
  home: string;
  downloads: string;
  /** URL of the companion, from which ffmpeg reads. */
  ownAddress: () => string;
}

interface Films {
  /** Routes for the page, which has the secret: open, probe and convert films. */
  control: Hono;
  /** Serves open films to clients with the film's token. */
  bytes: Hono;
  stop(): void;
}

const UNKEPT = { 'cache-control': 'no-store' };

export function createFilmRoutes({ home, downloads, ownAddress }: FilmsOptions): Films {
  const open = new Map<string, Film>();
  /** Open films, and those closed within `KEEP_FILE_MS`. */
  const recent = new Set<Film>();
  const keyOf = ({ source, headers }: Film) => JSON.stringify([source.href, headers]);
  function forget(film: Film): void {
    recent.delete(film);
    const isUsed = [...recent].some(({ wholeFile }) => wholeFile === film.wholeFile);
    if (!isUsed) film.wholeFile?.then((file) => file.end()).catch(() => {});
  }

  const control = new Hono();
  // The film stays open while the page reads this response, which streams the traffic statistics.
  control.post('/', async (context) => {
    const request = await context.req.json<FilmRequest>();
    if (!isFilmAddress(request.url)) return context.json({ message: 'No address' }, 400);
    const film = new Film(request, ownAddress());
    const before = [...recent].reverse().find((other) => keyOf(other) === keyOf(film));
    film.wholeFile = before?.wholeFile;
    film.isRecording = before?.isRecording;
    film.knownContents = before?.knownContents;
    film.playlists.master = before?.playlists.master;
    open.set(film.token, film);
    recent.add(film);
    const output = new PassThrough();
    const emit = (message: unknown) => output.write(`${JSON.stringify(message)}\n`);
    emit({
      address: film.path,
      playlistAddress: film.playlistPath,
      canConvert: film.ffmpeg !== null,
    } satisfies FilmOpened);
    const clock = setInterval(() => emit(film.traffic.now()), TRAFFIC_INTERVAL_MS);
    output.once('close', () => {
      clearInterval(clock);
      open.delete(film.token);
      film.end();
      setTimeout(() => forget(film), KEEP_FILE_MS).unref();
    });
    film.ended.addEventListener('abort', () => output.destroy());
    return sendStream(context, output, UNKEPT);
  });

  const filmOf = (context: Context) => open.get(context.req.param('token') ?? '');
  const contentsOf = async (film: Film, doubted: ContentsRequest['doubted'] = 'none') => {
    if (doubted !== 'none') film.knownContents = undefined;
    if (doubted === 'all') film.probe = undefined;
    if (film.knownContents) return film.knownContents;
    film.probe ??= probeFilm(film, ffprobeBeside(film.ffmpeg));
    const contents = await film.probe;
    const isLasting = film.isListedAsChannel || (contents.duration ?? 0) >= MIN_KEPT_S;
    // A reopened HLS film is probed again, since that also records the segment times in `film.playlists`.
    if (isLasting && contents.container !== 'hls') film.knownContents = contents;
    return contents;
  };
  control.post('/:token/traffic', (context) => {
    const film = filmOf(context);
    return film ? context.json(film.traffic.now()) : context.notFound();
  });
  control.post('/:token/begins-again', async (context) => {
    const film = filmOf(context);
    return film ? context.json(await returnsSameStart(film).catch(() => false)) : context.notFound();
  });
  control.post('/:token/contents', async (context) => {
    const film = filmOf(context);
    if (!film?.ffmpeg) return context.notFound();
    const { doubted } = await context.req.json<ContentsRequest>();
    return contentsOf(film, doubted).then(
      (contents) => context.json(contents),
      ({ reason, message }: ProbeError) => context.json({ reason, message }, 502),
    );
  });
  control.post('/:token/cue-times', async (context) => {
    const film = filmOf(context);
    if (!film?.ffmpeg) return context.notFound();
    const read = async (start: number, length: number) => {
      const range = `bytes=${start}-${start + length - 1}`;
      const response = await fetch(film.companion + film.path, { headers: { range }, signal: film.ended });
      if (response.status !== 206) {
        await response.body?.cancel();
        throw new Error('The host gives no parts of the film');
      }
      const chunks: Uint8Array[] = [];
      let size = 0;
      for await (const chunk of response.body ?? []) {
        size += chunk.length;
        if (size > length) throw new Error('The host gives more than it is asked for');
        chunks.push(chunk);
      }
      return Buffer.concat(chunks);
    };
    const contents = await contentsOf(film).catch(() => null);
    const times = await readCueTimes(contents?.container ?? '', read).catch(() => new Map<number, CueTimes>());
    const firstMs = Math.round((contents?.firstTime ?? 0) * 1000);
    const tracks = (contents?.text ?? []).map(({ trackId = -1 }) => {
      const trackTimes = times.get(trackId);
      return trackTimes ? { ...trackTimes, starts: trackTimes.starts.map((start) => start - firstMs) } : null;
    });
    return context.json(tracks satisfies (CueTimes | null)[]);
  });
  control.post('/:token/text', async (context) => {
    const film = filmOf(context);
    const { stream, start } = await context.req.json();
    const contents = film && (await contentsOf(film).catch(() => null));
    const track = contents?.text.find((text) => text.stream === stream && !text.isBitmap);
    if (!film?.ffmpeg || !contents || !track) return context.notFound();
    const from = Number(start) || 0;
    const signal = AbortSignal.any([context.req.raw.signal, film.ended]);
    const lines =
      contents.container === 'hls'
        ? Readable.from(readPlaylistText(film, track.stream, from, signal, contents.firstTime), { objectMode: false })
        : startTextStream(film, film.ffmpeg, from, track, contents);
    return sendStream(context, lines, UNKEPT);
  });
  control.post('/:token/feed', async (context) => {
    const film = filmOf(context);
    if (!film?.ffmpeg) return context.notFound();
    const request = readFeedRequest(await context.req.json());
    const contents = await contentsOf(film).catch(() => null);
    if (!contents) return context.notFound();
    if (film.isListedAsChannel) {
      // The tracks of a channel may change while it plays, so the next opening reads them again.
      film.probe = Promise.resolve(contents);
      film.knownContents = undefined;
    }
    return sendStream(context, startFeed(film, film.ffmpeg, request, contents, await featuresOf(film.ffmpeg)), UNKEPT);
  });

  const bytes = new Hono();
  const respond = (
    context: Context,
    film: Film | undefined,
    address: string,
    mark: PlaylistMark | undefined,
    isForProgram: boolean,
  ) => {
    if (!film || !URL.canParse(address) || !film.isAllowed(address)) return context.notFound();
    // ffmpeg requests segments by the browser's paths, and after a redirect also the film.
    const request = {
      address,
      mark,
      isForProgram: isForProgram || /^Lavf/.test(context.req.header('user-agent') ?? ''),
      method: context.req.method,
      range: context.req.header('range'),
      signal: AbortSignal.any([context.req.raw.signal, film.ended]),
      downloads,
      home,
    };
    film.traffic.startWaiting(request);
    return serveFilmRange(context, film, request).finally(() => film.traffic.stopWaiting(request));
  };
  // ffmpeg uses the companion as its proxy, with the film's token as credentials.
  bytes.on(['GET', 'HEAD'], '/own/*', (context) => {
    const [, shown = ''] = (context.req.header('proxy-authorization') ?? '').split(' ');
    const film = open.get(
      Buffer.from(shown, 'base64')
        .toString()
        .replace(/^film:/, ''),
    );
    if (!film) {
      const [, start = '0'] = /^bytes=(\d+)/.exec(context.req.header('range') ?? '') ?? [];
      // After a seek, ffmpeg only retries with credentials if this response names the byte that it requested. For the
      // first byte, `content-range` is omitted, since it would tell ffmpeg that the host supports ranges.
      if (start !== '0') context.header('content-range', `bytes ${start}-`);
      return context.body(null, 407, { 'proxy-authenticate': 'Basic realm="film"' });
    }
    const { pathname: marked, search } = new URL(context.req.url);
    const { pathname, mark } = splitPlaylistMark(marked);
    return respond(context, film, film.addressForProgram(pathname + search), mark, true);
  });
  bytes.on(['GET', 'HEAD'], '/:token/:scheme/:host/*', (context) => {
    const { pathname: marked, search } = new URL(context.req.url);
    const { pathname, mark } = splitPlaylistMark(marked);
    const [, , , scheme = '', host = '', ...path] = pathname.split('/');
    const address = `${scheme}://${scheme === 'file' ? '' : host}/${path.join('/')}${search}`;
    return respond(context, filmOf(context), address, mark, false);
  });

  return {
    control,
    bytes,
    stop() {
      for (const film of open.values()) film.end();
      for (const film of recent) forget(film);
    },
  };
}

function ffprobeBeside(ffmpeg: string | null): string {
  const beside = ffmpeg && join(dirname(ffmpeg), fileOfProgram('ffprobe'));
  return beside && existsSync(beside) ? beside : 'ffprobe';
}

function isFilmAddress(text: string): boolean {
  const url = URL.canParse(text) ? new URL(text) : null;
  // A username or password with a stray percent sign can't be decoded.
  const isReadable = !/%(?![0-9a-f]{2})/i.test(`${url?.username}${url?.password}`);
  return isReadable && /^(https?|file):$/.test(url?.protocol ?? '');
}

/** Only numbers and booleans may reach ffmpeg's arguments. */
function readFeedRequest(sent: Record<string, unknown>): FeedRequest {
  const plan = (value: unknown) => {
    const { stream, convert } = (value ?? {}) as Record<string, unknown>;
    return Number.isInteger(stream) ? { stream: stream as number, convert: convert === true } : undefined;
  };
  const video = plan(sent.video);
  const audio = plan(sent.audio);
  const soundStart = Number((sent.audio as { start?: unknown } | undefined)?.start) || 0;
  return {
    start: Math.max(0, Number(sent.start) || 0),
    video,
    audio: audio && { ...audio, start: soundStart },
    burn: Number.isInteger(sent.burn) ? (sent.burn as number) : undefined,
    burnDelayMs: Number(sent.burnDelayMs) || 0,
    isHalved: sent.isHalved === true,
  };
}
