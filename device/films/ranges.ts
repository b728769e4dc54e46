import { Readable } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';
import type { Context } from 'hono';
import { ExternalFailure, type ExternalResponse, toExternalFailure, withTimeout } from '../externalHttp';
import { createIdleTimeout } from '../idleTimeout';
import { sendStream } from '../sendStream';
import type { Film } from './film';
import { isRequestedRange, peek, type RangeRequest, requestRange, sendRequest } from './filmHost';
import { keepIndex } from './mp4Index';
import { MAX_PLAYLIST_BYTES, PLAYLIST_HEAD_BYTES, playlistKind, withPlaylistMark } from './playlists/playlists';
import { toWholeFileFailure, type WholeFileFailure } from './wholeFile';
import { type FilmFailure, SUBTITLE_ATTEMPT } from './wire';

/** The retries take eight seconds in total, which the player's buffer covers. */
const MAX_RETRIES = 5;
/** The same limit as in ffmpeg. */
const MAX_REDIRECTS = 8;
const PEEK_MS = 5000;
/** How many bytes `returnsSameStart` compares: enough to see that a live channel has moved on. */
const BEGINNING_BYTES = 64 * 1024;
const HLS_HEAD_BYTES = 16;
const PAGE_HEAD_BYTES = 64;
/** The first bytes of a PNG, JPEG, GIF or BMP file. */
const PICTURE = /^(\x89PNG|\xff\xd8\xff|GIF8|BM)/;
const MAX_PICTURE_BYTES = 64 * 1024;
/** Status sent to the player if the host returns a media file instead of a playlist, or the other way round. */
const WRONG_KIND = 415;
/**
 * Limit for `lostSubtitlesMs`. Beyond it, the player gives the subtitles up. It loads little more of the film than of
 * them, so the film would stop at each segment for which the host takes long to fail.
 */
const MAX_LOST_SUBTITLES_MS = 5000;
const emptySubtitle = () => new Response('WEBVTT\n', { headers: { 'content-type': 'text/vtt' } });
/** A web page in place of a film could otherwise run scripts in Kinzo's origin if somebody opened it. */
const GUARDED = { 'cache-control': 'no-store', 'content-security-policy': 'sandbox' };
const PASSED_ON = ['content-type', 'content-length', 'content-range', 'accept-ranges', 'etag', 'last-modified'];

/** Responds to a player's request for the film, a playlist or a segment. */
export async function serveFilmRange(context: Context, film: Film, request: RangeRequest): Promise<Response> {
  const { address, mark } = request;
  if (mark && film.playlists.isTooLarge) return new Response(null, { status: WRONG_KIND });
  const isFilm = film.isOwn(address);
  const subtitleAttempt = context.req.header(SUBTITLE_ATTEMPT);
  // ffmpeg doesn't say what it requests. It only gets subtitles from DASH manifests.
  const isSubtitle =
    subtitleAttempt !== undefined ||
    (film.playlists.kind === 'dash' && /\.(web)?vtt$/i.test(new URL(address).pathname));
  const began = performance.now();
  const note = (failure: Partial<FilmFailure>) => {
    film.traffic.fail(address, { ...failure, isFilm, loadMs: Math.round(performance.now() - began) });
  };
  const refuse = (status: number) => {
    // ffmpeg wouldn't open the film without its subtitles.
    if (isSubtitle && subtitleAttempt === undefined) return emptySubtitle();
    const isRetry = Number(subtitleAttempt) > 0;
    // Browsers would cache a 410, so the retry wouldn't arrive here.
    if (!isRetry || film.lostSubtitlesMs > MAX_LOST_SUBTITLES_MS)
      return new Response(null, { status, headers: { 'cache-control': 'no-store' } });
    film.lostSubtitlesMs += performance.now() - began;
    // Without a subtitle segment, Shaka Player would load no later ones either.
    return emptySubtitle();
  };
  const lost = (error: unknown) => {
    const { reason, message } = toWholeFileFailure(error);
    if (!request.signal.aborted) note({ cause: reason, message });
    return refuse(502);
  };
  const redirectTo = (path: string) =>
    new Response(null, { status: 302, headers: { location: mark ? withPlaylistMark(path, mark) : path } });
  const sendPlaylist = (text: string, from: string) => {
    const playlist = mark && film.playlists.rewrite(text, from, mark, request.isForProgram);
    if (!playlist) return new Response(null, { status: WRONG_KIND });
    return new Response(playlist.text, { headers: { ...GUARDED, 'content-type': playlist.type } });
  };
  // At each seek, ffmpeg requests the film's URL again, which may count as a new link.
  if (!mark && film.linkPath && film.pathOf(address) === film.path) return redirectTo(film.linkPath);
  const response = await requestRange(film, request).catch(toWholeFileFailure);
  const isError = response instanceof Error;
  const isRefused = isError ? !request.signal.aborted : response.status >= 400 && response.status !== 416;
  const isKeptLink = !mark && film.linkPath === film.pathOf(address);
  // Players request later ranges from the redirect's target, which may expire during a long pause.
  const hasExpired = !isError && film.hasExpired(address, response);
  if ((isRefused && isKeptLink) || hasExpired) {
    if (!isError) response.body.destroy();
    film.dropLink();
    return redirectTo(film.path);
  }
  const { master } = film.playlists;
  if (isRefused && isFilm && mark && master) {
    if (!isError) response.body.destroy();
    return sendPlaylist(master.text, master.url);
  }
  if (isError) return lost(response);
  const { headers, body: raw } = response;
  // Otherwise, the player would take the page for a damaged segment, and the film for one that it can't decode.
  const status = !isFilm && (await isWebPage(response, request.signal)) ? 404 : response.status;
  if (status >= 300 && status < 400 && headers.location) {
    raw.destroy();
    const next = URL.canParse(headers.location, address) ? new URL(headers.location, address) : null;
    const isLost = next?.protocol !== 'http:' && next?.protocol !== 'https:';
    if (!next || isLost || ++film.redirects > MAX_REDIRECTS) {
      film.redirects = 0;
      note(isLost ? { cause: 'address' } : { cause: 'redirects' });
      return new Response(null, { status: 502 });
    }
    if (isFilm) film.addRedirect(next.href);
    // The player follows the redirect itself, and so resolves a playlist's relative URLs against the final one.
    return redirectTo(film.allow(next.href));
  }
  film.redirects = 0;
  if (isFilm && headers['content-type']) film.traffic.contentType = headers['content-type'];
  // Hosts may answer 403 for missing files.
  if (isSubtitle && (status === 403 || status === 404)) {
    raw.destroy();
    return emptySubtitle();
  }
  if (status >= 400) {
    const refusal = await describeRefusal({ ...response, status });
    // Players probe for the end of a film, where status 416 is normal and no failure.
    if (status !== 416 || !request.range || request.range.startsWith('bytes=0-')) note(refusal);
    return refuse(status);
  }
  film.traffic.succeed(address);
  if (!isFilm && !mark) film.hasSegments = true;
  if (isSubtitle) film.lostSubtitlesMs = 0;
  if (isFilm) film.noteLoaded(address);
  if (isFilm && headers['content-length']) film.traffic.hasLength = true;
  if (request.method === 'HEAD') {
    raw.destroy();
    return new Response(null, { status, headers: headersForPlayer(headers, isFilm) });
  }
  if (!mark) return sendMedia(context, film, request, response, note);
  // Checks the beginning first, since a media file in place of a playlist may be endless.
  const head = await peek(raw, PLAYLIST_HEAD_BYTES, request.signal);
  if (head.length >= PLAYLIST_HEAD_BYTES && !playlistKind(head.toString('utf8'))) return rejectKind(raw);
  const text = await readText(raw, MAX_PLAYLIST_BYTES, (bytes) => film.traffic.add(bytes)).catch(toExternalFailure);
  return text instanceof Error ? lost(text) : sendPlaylist(text, address);
}

function rejectKind(body: Readable): Response {
  body.destroy();
  return new Response(null, { status: WRONG_KIND });
}

function headersForPlayer(headers: ExternalResponse['headers'], isFilm: boolean): Record<string, string> {
  const passed: Record<string, string> = { ...GUARDED };
  for (const name of PASSED_ON) if (headers[name] !== undefined) passed[name] = headers[name];
  // Shaka Player trusts the type of a segment, and examines the data only if the type is unknown.
  if (!isFilm && /^(image\/|text\/html)/i.test(headers['content-type'] ?? ''))
    passed['content-type'] = 'application/octet-stream';
  return passed;
}

/** Passes on the film or a segment, once the host has begun to send it. */
async function sendMedia(
  context: Context,
  film: Film,
  request: RangeRequest,
  response: ExternalResponse,
  note: (failure: Partial<FilmFailure>) => void,
): Promise<Response> {
  const { status, headers, body } = response;
  const isFilm = film.isOwn(request.address);
  // Rejects an HLS playlist in place of a file, since the browser would load its segments without the companion.
  if (isFilm && (!request.range || request.range.startsWith('bytes=0-'))) {
    const head = await peek(body, HLS_HEAD_BYTES, withTimeout(request.signal, PEEK_MS));
    if (playlistKind(head.toString('utf8', 0, HLS_HEAD_BYTES)) === 'hls') return rejectKind(body);
  }
  const passed = headersForPlayer(headers, isFilm);
  const pictureBytes = isFilm ? 0 : await skipPicture(response, request.signal);
  if (pictureBytes > 0) {
    if (passed['content-length']) passed['content-length'] = String(Number(passed['content-length']) - pictureBytes);
    delete passed['content-range'];
  }
  const stream = Readable.from(streamBody(film, request, response, note, pictureBytes), { objectMode: false });
  stream.once('close', () => film.traffic.stopWaiting(request));
  if (isFilm && !film.wholeFile && status === 206 && request.range === 'bytes=0-')
    keepIndex(film, stream, Number(headers['content-range']?.split('/')[1]));
  return sendStream(context, stream, passed, pictureBytes > 0 ? 200 : status);
}

/** Whether a new request returns the same first bytes: true for a recording, false for a live channel. */
export async function returnsSameStart(film: Film): Promise<boolean> {
  const { beginning } = film;
  if (!beginning) return false;
  const signal = withTimeout(film.ended, PEEK_MS);
  const response = await fetch(film.companion + film.path, { signal });
  let seen = 0;
  for await (const chunk of response.body ?? []) {
    const part = Buffer.from(chunk).subarray(0, beginning.length - seen);
    if (!part.equals(beginning.subarray(seen, seen + part.length))) return false;
    seen += part.length;
    if (seen === beginning.length) return true;
  }
  return false;
}

/**
 * Passes the body on at the player's pace. After a lost or silent connection, resumes at the same byte if the host
 * supports ranges. `sent` is the number of bytes already read from `first`.
 */
async function* streamBody(
  film: Film,
  request: RangeRequest,
  first: ExternalResponse,
  note: (failure: Partial<FilmFailure>) => void,
  sent = 0,
): AsyncGenerator<Uint8Array> {
  const length = Number(first.headers['content-length'] ?? Number.NaN);
  const begin = Number(/^bytes (\d+)-/.exec(first.headers['content-range'] ?? '')?.[1] ?? 0);
  // Doesn't resume a `WholeFile`, which has its own retries.
  const canResume =
    !film.wholeFile && length >= 0 && (first.status === 206 || first.headers['accept-ranges'] === 'bytes');
  const beginning: Buffer[] = [];
  const keepBeginning = (chunk: Buffer) => {
    if (film.beginning || begin > 0 || !film.isOwn(request.address)) return;
    beginning.push(chunk);
    if (sent >= BEGINNING_BYTES) film.beginning = Buffer.concat(beginning).subarray(0, BEGINNING_BYTES);
  };
  let response = first;
  let retries = 0;
  for (;;) {
    let failure: ExternalFailure | WholeFileFailure;
    const idleTimeout = createIdleTimeout(response.body);
    const isFromBrowser = !request.isForProgram && /^bytes=\d+-$/.test(request.range ?? '');
    const connection = { isIdle: false, isFromBrowser, close: () => void response.body.destroy() };
    if (canResume && film.isOwn(request.address)) film.connections.add(connection);
    try {
      idleTimeout.start();
      film.traffic.startWaiting(request);
      for await (const chunk of response.body as AsyncIterable<Buffer>) {
        idleTimeout.pause();
        film.traffic.stopWaiting(request);
        film.traffic.add(chunk.length);
        sent += chunk.length;
        keepBeginning(chunk);
        retries = 0;
        connection.isIdle = true;
        yield chunk;
        connection.isIdle = false;
        idleTimeout.start();
        film.traffic.startWaiting(request);
      }
      // All data has arrived, so the request no longer waits for the host, even if the player still reads.
      if (Number.isNaN(length) || sent >= length) return film.traffic.stopWaiting(request);
      failure = new ExternalFailure('reset', 'The host ended the film too early');
    } catch (error) {
      failure = toWholeFileFailure(error);
    } finally {
      film.connections.delete(connection);
      idleTimeout.end();
      response.body.destroy();
    }
    for (;;) {
      if (request.signal.aborted) return;
      if (!canResume || retries === MAX_RETRIES) {
        note({ cause: failure.reason, message: failure.message });
        throw failure;
      }
      await wait(250 * 2 ** retries++, undefined, { signal: request.signal }).catch(() => {});
      const range = `bytes=${begin + sent}-${begin + length - 1}`;
      // The host may still count the lost connection toward its limit, and refuse a new one. The first retry therefore
      // uses `requestRange`, which repeats refused requests.
      const asked = retries === 1 ? requestRange(film, { ...request, range }) : sendRequest(film, request, range);
      const next = await asked.catch(toExternalFailure);
      if (!(next instanceof Error) && isRequestedRange(next, begin + sent, length - sent)) {
        response = next;
        break;
      }
      if (next instanceof Error) failure = next;
      else {
        next.body.destroy();
        // The player's next request gets a new link. Earlier, the host may still count the lost connection.
        if (retries === MAX_RETRIES && film.hasExpired(request.address, next)) throw failure;
      }
    }
  }
}

/** Whether the host has sent a web page. Checks the beginning, too, since some hosts label all files as one. */
async function isWebPage({ status, headers, body }: ExternalResponse, signal: AbortSignal): Promise<boolean> {
  if (status >= 300 || !/^text\/html/i.test(headers['content-type'] ?? '')) return false;
  const head = await peek(body, PAGE_HEAD_BYTES, withTimeout(signal, PEEK_MS));
  return /^\s*<(!doctype|html|head|script)/i.test(head.toString());
}

/** Skips the small picture behind which some hosts hide MPEG-TS segments. Returns its length, or 0 if there is none. */
async function skipPicture({ headers, body }: ExternalResponse, signal: AbortSignal): Promise<number> {
  // ffmpeg requests whole segments as a range.
  const isFromStart = headers['content-range']?.startsWith('bytes 0-') ?? true;
  const limited = withTimeout(signal, PEEK_MS);
  if (!isFromStart || !PICTURE.test((await peek(body, 4, limited)).toString('latin1'))) return 0;
  const head = await peek(body, MAX_PICTURE_BYTES, limited);
  const isSegment = (at: number) => [0, 188, 376, 564].every((packet) => head[at + packet] === 0x47);
  const length = head.findIndex((_, at) => isSegment(at));
  if (length <= 0) return 0;
  body.read(length);
  return length;
}

async function describeRefusal({ status, headers, body }: ExternalResponse): Promise<Partial<FilmFailure>> {
  const contentType = headers['content-type'];
  const inWords = /text|json|html|xml/i.test(contentType ?? '');
  const text = inWords ? (await readText(body, 2000, () => {}).catch(() => '')).trim() : '';
  body.destroy();
  const length = Number(headers['content-length'] ?? Number.NaN);
  const retryAfter = Number(headers['retry-after'] ?? Number.NaN);
  return {
    status,
    contentType,
    contentLength: Number.isNaN(length) ? undefined : length,
    server: headers.server,
    retryAfterS: Number.isNaN(retryAfter) ? undefined : retryAfter,
    body: text || undefined,
  };
}

/** Returns the first `maxBytes` as text. */
export async function readText(body: Readable, maxBytes: number, count: (bytes: number) => void): Promise<string> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of body as AsyncIterable<Buffer>) {
    count(chunk.length);
    chunks.push(chunk);
    size += chunk.length;
    if (size >= maxBytes) break;
  }
  return Buffer.concat(chunks).toString('utf8', 0, maxBytes);
}
