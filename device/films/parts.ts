import { Readable } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';
import type { Context } from 'hono';
import { askOutside, hasJustSentFile, type OutsideAnswer, OutsideFailure, outsideFailure } from '../outside';
import { sendStream } from '../sendStream';
import { watchSilence } from '../silence';
import type { Film } from './film';
import { askFile } from './localFiles';
import {
  MAX_PLAYLIST_BYTES,
  PLAYLIST_HEAD_BYTES,
  type PlaylistMark,
  playlistKind,
  withMark,
} from './playlists/playlists';
import { hasIndexLast, WholeFile, type WholeFileFailure, wholeFileFailure } from './wholeFile';
import type { FilmFailure } from './wire';

/** They are spread over eight seconds. The player has enough in its buffer to play on for so long. */
const MAX_RETRIES = 5;
/** All that a host sends while it is still at work on its answer. A player gives up on one that is silent. */
const PROCESSING_BYTES = 'HTTP/1.1 102 Processing\r\n\r\n'.length;
/** In a row; ffmpeg follows no more either. */
const MAX_REDIRECTS = 8;
/** Many hosts of channels allow one connection, and take seconds to notice that the last one has ended. */
const UNTIL_FREE_MS = [500, 1000, 2000, 3000];
const BUSY = new Set([401, 403, 409, 423, 429, 458, 503, 509]);
/** Those of them that say nothing against the link itself: it may have run out, or be good for one request. */
const TOO_MANY = new Set([429, 458, 503, 509]);
/** After so long, a host that does not answer may be waiting for the end of another connection. */
const KEPT_WAITING_MS = 3000;
const PEEK_MS = 5000;
/** On top of what the film itself took to answer. A host that allows one connection may keep the next one waiting. */
const TRY_PART_MS = 3000;
const TRY_PART_FACTOR = 3;
const TRY_PART_AT_MOST_MS = 10_000;
/** Tells one film from every other, and a channel from what it was a while ago. */
const BEGINNING_BYTES = 64 * 1024;
const HLS_HEAD_BYTES = 16;
const MP4_HEAD_BYTES = 1024;
/** For an answer that is not of the kind that its path asks for. The host is not at fault. */
const WRONG_KIND = 415;
const PASSED_ON = ['content-type', 'content-length', 'content-range', 'accept-ranges', 'etag', 'last-modified'];

interface PartRequest {
  /** The outside address. */
  address: string;
  /** Present when a playlist is asked for. */
  mark?: PlaylistMark | undefined;
  /** ffmpeg asks, and not the browser. */
  isForProgram: boolean;
  method: string;
  range?: string;
  signal: AbortSignal;
  /** The folder of the user's downloads, the only one that file addresses open. */
  downloads: string;
  /** Where a film can be kept while it is open. */
  home: string;
}

/** Answers a player's request for a part of the film: the film itself, a playlist, or a segment that one names. */
export async function answerPart(context: Context, film: Film, request: PartRequest): Promise<Response> {
  const { address, mark } = request;
  if (mark && film.playlists.isTooLarge) return new Response(null, { status: WRONG_KIND });
  const isFilm = film.isOwn(address);
  const began = performance.now();
  const note = (failure: Partial<FilmFailure>) => {
    film.traffic.fail(address, { ...failure, isFilm, loadMs: Math.round(performance.now() - began) });
  };
  const lost = (error: unknown) => {
    const { reason, message } = wholeFileFailure(error);
    if (!request.signal.aborted) note({ cause: reason, message });
    return new Response(null, { status: 502 });
  };
  const isChannel = film.hasBegun && !film.hasEnd;
  const askForFilm = film.wholeFile ? askWholeFile : isChannel ? askOnceFree : askBesideOthers;
  const askFor = isFilm && !mark ? askForFilm : ask;
  const asked = await askFor(film, request, mark ? undefined : request.range).catch(wholeFileFailure);
  if (asked instanceof Error) return lost(asked);
  const took = Math.round(performance.now() - began);
  const first = isFilm && !mark ? await asFirstPart(film, request, withWholeLength(request, asked), took) : asked;
  const answer = await withIndexInReach(film, request, first).catch(wholeFileFailure);
  if (answer instanceof Error) return lost(answer);
  const { status, headers, body: raw } = answer;
  if (status >= 300 && status < 400 && headers.location) {
    raw.destroy();
    const next = URL.canParse(headers.location, address) ? new URL(headers.location, address) : null;
    const isLost = next?.protocol !== 'http:' && next?.protocol !== 'https:';
    if (!next || isLost || ++film.redirects > MAX_REDIRECTS) {
      film.redirects = 0;
      note(isLost ? { cause: 'address' } : { cause: 'redirects' });
      return new Response(null, { status: 502 });
    }
    if (isFilm) film.movedTo(next.href);
    // The player follows by itself, so what a playlist names is sought beside the address that really answered.
    const path = film.open(next.href);
    return new Response(null, { status: 302, headers: { location: mark ? withMark(path, mark) : path } });
  }
  film.redirects = 0;
  if (isFilm && headers['content-type']) film.traffic.contentType = headers['content-type'];
  if (status >= 400) {
    const refusal = await describeRefusal(answer);
    // Players feel for the end of a film, and there is nothing behind it.
    if (status !== 416 || !request.range || request.range.startsWith('bytes=0-')) note(refusal);
    return new Response(null, { status });
  }
  film.traffic.answered(address);
  if (isFilm) film.hasBegun = true;
  if (isFilm && headers['content-length']) film.traffic.hasLength = true;
  // A page that a host hands out in a film's place would otherwise run as one of Kinzo's own, if somebody opened it.
  const guarded = { 'cache-control': 'no-store', 'content-security-policy': 'sandbox' };
  const passed: Record<string, string> = { ...guarded };
  for (const name of PASSED_ON) if (headers[name] !== undefined) passed[name] = headers[name];
  if (request.method === 'HEAD') {
    raw.destroy();
    return new Response(null, { status, headers: passed });
  }
  const wrongKind = () => {
    raw.destroy();
    return new Response(null, { status: WRONG_KIND });
  };
  if (mark) {
    // A file in a playlist's place may be a stream without end.
    const head = await peek(raw, PLAYLIST_HEAD_BYTES, request.signal);
    if (head.length >= PLAYLIST_HEAD_BYTES && !playlistKind(head.toString('utf8'))) return wrongKind();
    const text = await readText(raw, MAX_PLAYLIST_BYTES, (bytes) => film.traffic.add(bytes)).catch(outsideFailure);
    if (text instanceof Error) return lost(text);
    const playlist = film.playlists.rewrite(text, address, mark, request.isForProgram);
    if (!playlist) return wrongKind();
    return new Response(playlist.text, { headers: { ...guarded, 'content-type': playlist.type } });
  }
  // The browser would play a playlist in a file's place by itself, and fetch its parts past the companion.
  if (isFilm && (!request.range || request.range.startsWith('bytes=0-'))) {
    const head = await peek(raw, HLS_HEAD_BYTES, AbortSignal.any([request.signal, AbortSignal.timeout(PEEK_MS)]));
    if (playlistKind(head.toString('utf8', 0, HLS_HEAD_BYTES)) === 'hls') return wrongKind();
  }
  const body = Readable.from(carry(film, request, answer, note), { objectMode: false });
  body.once('close', () => film.traffic.rest(request));
  return sendStream(context, body, passed, status);
}

function ask(film: Film, request: PartRequest, range: string | undefined): Promise<OutsideAnswer> {
  const { address, method, signal, downloads } = request;
  if (address.startsWith('file:')) return askFile(address, range, downloads);
  const headers = film.headersFor(address);
  if (range) headers.range = range;
  const onProcessing = () => film.traffic.add(PROCESSING_BYTES);
  return askOutside({ url: address, method, headers, plain: true, redirect: 'manual', signal, onProcessing });
}

/**
 * Players keep a connection that they don't read from at the moment, and need another one to go on elsewhere. A host that
 * allows one refuses that or keeps it waiting, so the idle ones are closed. `carry` opens them anew when they are read.
 */
async function askBesideOthers(film: Film, request: PartRequest, range: string | undefined): Promise<OutsideAnswer> {
  const clock = setInterval(() => film.closeIdle(), KEPT_WAITING_MS);
  try {
    const answer = await ask(film, request, range);
    if (!TOO_MANY.has(answer.status)) return answer;
    answer.body.destroy();
    film.closeIdle();
    // Some take seconds to notice that the last connection has ended, be it another film's.
    if (film.hasBegun || hasJustSentFile(request.address)) return await askOnceFree(film, request, range);
    // The search for subtitles may have asked for the file just before, and has no answer yet.
    await wait(UNTIL_FREE_MS[0], undefined, { signal: request.signal });
    return await ask(film, request, range);
  } finally {
    clearInterval(clock);
  }
}

async function askOnceFree(film: Film, request: PartRequest, range: string | undefined): Promise<OutsideAnswer> {
  for (const ms of UNTIL_FREE_MS) {
    const answer = await ask(film, request, range);
    if (!BUSY.has(answer.status)) return answer;
    answer.body.destroy();
    await wait(ms, undefined, { signal: request.signal });
  }
  return ask(film, request, range);
}

async function askWholeFile(film: Film, request: PartRequest, range: string | undefined): Promise<OutsideAnswer> {
  const file = await film.wholeFile;
  return file ? file.answer(range, request.signal, (bytes) => film.traffic.add(bytes)) : ask(film, request, range);
}

/** Players can't begin a film whose index comes last before they have read that, and then need parts. */
async function withIndexInReach(film: Film, request: PartRequest, answer: OutsideAnswer): Promise<OutsideAnswer> {
  const { status, headers, body } = answer;
  const isAsked = request.method === 'GET' && request.range === 'bytes=0-' && film.isOwn(request.address);
  if (!isAsked || request.mark || status !== 200 || !headers['content-length']) return answer;
  if (headers['accept-ranges'] !== 'none' && !film.givesParts) return answer;
  if (!hasIndexLast(await peek(body, MP4_HEAD_BYTES, request.signal))) return answer;
  body.destroy();
  // A host that has not said whether it gives parts may do so once no other connection is open.
  if (film.givesParts && (await film.givesParts) === undefined) {
    film.givesParts = tryPart(film, request, TRY_PART_AT_MOST_MS, askOnceFree);
    if (await film.givesParts) return asFirstPart(film, request, await askOnceFree(film, request, request.range), 0);
  }
  film.wholeFile ??= WholeFile.open(request.home, headers, (signal) => ask(film, { ...request, signal }, undefined));
  return askWholeFile(film, request, request.range);
}

/** Browsers take no part of a film whose length its host leaves open, though one without an end reaches to the film's. */
function withWholeLength({ range = '' }: PartRequest, answer: OutsideAnswer): OutsideAnswer {
  const [, part, end] = /^(bytes \d+-(\d+))\/\*$/.exec(answer.headers['content-range'] ?? '') ?? [];
  if (!part || !/^bytes=\d+-$/.test(range)) return answer;
  return { ...answer, headers: { ...answer.headers, 'content-range': `${part}/${Number(end) + 1}` } };
}

/**
 * Some hosts send the whole film to whoever asks for it from its beginning on, and do not say that they give parts too.
 * Players would then read all of it up to where they are to begin.
 */
async function asFirstPart(
  film: Film,
  request: PartRequest,
  answer: OutsideAnswer,
  tookMs: number,
): Promise<OutsideAnswer> {
  const { status, headers } = answer;
  const length = Number(headers['content-length']);
  const isSilent = status === 200 && headers['accept-ranges'] === undefined && length > 1;
  if (!isSilent || request.method !== 'GET' || request.range !== 'bytes=0-') return answer;
  film.givesParts ??= tryPart(film, request, Math.min(TRY_PART_MS + TRY_PART_FACTOR * tookMs, TRY_PART_AT_MOST_MS));
  if (!(await film.givesParts)) return answer;
  const range = { 'accept-ranges': 'bytes', 'content-range': `bytes 0-${length - 1}/${length}` };
  return { ...answer, status: 206, headers: { ...headers, ...range } };
}

/** Undefined when the host does not say: it may allow no second connection, or be too far away to answer in time. */
async function tryPart(
  film: Film,
  request: PartRequest,
  patienceMs: number,
  askFor = ask,
): Promise<boolean | undefined> {
  const signal = AbortSignal.any([film.ended, AbortSignal.timeout(patienceMs)]);
  const part = await askFor(film, { ...request, signal }, 'bytes=1-1').catch(() => null);
  part?.body.destroy();
  return part && !BUSY.has(part.status) ? isPart(part, 1, 1) : undefined;
}

/** Whether the film begins now as it did before: a recording does, and a channel is somewhere else by then. */
export async function beginsAgain(film: Film): Promise<boolean> {
  const { beginning } = film;
  if (!beginning) return false;
  const signal = AbortSignal.any([film.ended, AbortSignal.timeout(PEEK_MS)]);
  const answer = await fetch(film.companion + film.path, { signal });
  let seen = 0;
  for await (const chunk of answer.body ?? []) {
    const part = Buffer.from(chunk).subarray(0, beginning.length - seen);
    if (!part.equals(beginning.subarray(seen, seen + part.length))) return false;
    seen += part.length;
    if (seen === beginning.length) return true;
  }
  return false;
}

/**
 * Hands the bytes on at the player's pace. A connection that breaks off or falls silent is taken up again
 * where it stood, as long as the host can start in the middle.
 */
async function* carry(
  film: Film,
  request: PartRequest,
  first: OutsideAnswer,
  note: (failure: Partial<FilmFailure>) => void,
): AsyncGenerator<Uint8Array> {
  const length = Number(first.headers['content-length'] ?? Number.NaN);
  const begin = Number(/^bytes (\d+)-/.exec(first.headers['content-range'] ?? '')?.[1] ?? 0);
  // A file that is taken in whole has been asked for again already.
  const canResume =
    !film.wholeFile && length >= 0 && (first.status === 206 || first.headers['accept-ranges'] === 'bytes');
  const beginning: Buffer[] = [];
  const keepBeginning = (chunk: Buffer) => {
    if (film.beginning || begin > 0 || !film.isOwn(request.address)) return;
    beginning.push(chunk);
    if (sent >= BEGINNING_BYTES) film.beginning = Buffer.concat(beginning).subarray(0, BEGINNING_BYTES);
  };
  let answer = first;
  let sent = 0;
  let retries = 0;
  for (;;) {
    let failure: OutsideFailure | WholeFileFailure;
    const silence = watchSilence(answer.body);
    const connection = { isIdle: false, close: () => void answer.body.destroy() };
    if (canResume && film.isOwn(request.address)) film.connections.add(connection);
    try {
      silence.wait();
      film.traffic.wait(request);
      for await (const chunk of answer.body as AsyncIterable<Buffer>) {
        silence.rest();
        film.traffic.rest(request);
        film.traffic.add(chunk.length);
        sent += chunk.length;
        keepBeginning(chunk);
        retries = 0;
        connection.isIdle = true;
        yield chunk;
        connection.isIdle = false;
        silence.wait();
        film.traffic.wait(request);
      }
      // The player may take long to read what is left.
      if (Number.isNaN(length) || sent >= length) return film.traffic.rest(request);
      failure = new OutsideFailure('reset', 'The host ended the film too early');
    } catch (error) {
      failure = wholeFileFailure(error);
    } finally {
      film.connections.delete(connection);
      silence.end();
      answer.body.destroy();
    }
    for (;;) {
      if (request.signal.aborted) return;
      if (!canResume || retries === MAX_RETRIES) {
        note({ cause: failure.reason, message: failure.message });
        throw failure;
      }
      await wait(250 * 2 ** retries++, undefined, { signal: request.signal }).catch(() => {});
      const range = `bytes=${begin + sent}-${begin + length - 1}`;
      // With no other connection to close, the tries of this loop are enough.
      const askFor = film.connections.size > 0 ? askBesideOthers : ask;
      const next = await askFor(film, request, range).catch(outsideFailure);
      if (!(next instanceof Error) && isPart(next, begin + sent, length - sent)) {
        answer = next;
        break;
      }
      if (next instanceof Error) failure = next;
      else next.body.destroy();
    }
  }
}

/**
 * Whether an answer begins at `start` and can't be longer than `maxBytes`. What went beyond the length that we have
 * promised, the browser would take for the companion's answer to its next request: a script of the page, say.
 */
function isPart({ status, headers }: OutsideAnswer, start: number, maxBytes: number): boolean {
  const begins = headers['content-range']?.startsWith(`bytes ${start}-`) ?? false;
  return status === 206 && begins && Number(headers['content-length']) <= maxBytes;
}

/** The first bytes of a body, which keeps them. Fewer than `length` when it ends, breaks or is given up before. */
function peek(body: Readable, length: number, signal: AbortSignal): Promise<Buffer> {
  return new Promise((resolve) => {
    const settle = (head: Buffer = Buffer.alloc(0)) => {
      body.off('readable', look).off('close', giveUp);
      signal.removeEventListener('abort', giveUp);
      resolve(head);
    };
    const giveUp = () => settle();
    const look = () => {
      const head = body.read(length) as Buffer | null;
      if (!head) return;
      body.unshift(head);
      settle(head);
    };
    // Whoever reads the body next learns of its failure.
    body.on('error', () => {});
    body.on('readable', look).once('close', giveUp);
    signal.addEventListener('abort', giveUp);
    if (signal.aborted || body.destroyed) giveUp();
  });
}

async function describeRefusal({ status, headers, body }: OutsideAnswer): Promise<Partial<FilmFailure>> {
  const type = headers['content-type'];
  const inWords = /text|json|html|xml/i.test(type ?? '');
  const text = inWords ? (await readText(body, 2000, () => {}).catch(() => '')).trim() : '';
  body.destroy();
  const length = Number(headers['content-length'] ?? Number.NaN);
  const retryAfter = Number(headers['retry-after'] ?? Number.NaN);
  return {
    status,
    ...(type === undefined ? {} : { contentType: type }),
    ...(Number.isNaN(length) ? {} : { contentLength: length }),
    ...(headers.server === undefined ? {} : { server: headers.server }),
    ...(Number.isNaN(retryAfter) ? {} : { retryAfterS: retryAfter }),
    ...(text === '' ? {} : { body: text }),
  };
}

/** The text as far as the cap goes. */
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
