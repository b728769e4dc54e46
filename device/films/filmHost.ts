import type { Readable } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';
import { type ExternalResponse, fetchExternal, hasJustSentFile, withTimeout } from '../externalHttp';
import type { Film } from './film';
import { askFile } from './localFiles';
import type { PlaylistMark } from './playlists/playlists';
import { hasIndexLast, WholeFile } from './wholeFile';

/** All that a host sends while it is still at work on its answer. A player gives up on one that is silent. */
const PROCESSING_BYTES = 'HTTP/1.1 102 Processing\r\n\r\n'.length;
/** Many hosts of channels allow one connection, and take seconds to notice that the last one has ended. */
const UNTIL_FREE_MS = [200, 400, 900, 2000, 3000];
const BUSY = new Set([401, 403, 409, 423, 429, 458, 503, 509]);
/** Those of them that say nothing against the link itself: it may have run out, or be good for one request. */
const TOO_MANY = new Set([429, 458, 503, 509]);
/** After so long, a host that does not answer may be waiting for the end of another connection. */
const KEPT_WAITING_MS = 3000;
/** On top of what the film itself took to answer. A host that allows one connection may keep the next one waiting. */
const TRY_PART_MS = 3000;
const TRY_PART_FACTOR = 3;
const TRY_PART_AT_MOST_MS = 10_000;
const MP4_HEAD_BYTES = 1024;

export interface RangeRequest {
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

/**
 * Asks a film's host for a part of the film. Players read films in parts, over several connections. This makes that work
 * with hosts that allow only one connection, send parts without saying so, or send whole files only.
 */
export async function askHost(film: Film, request: RangeRequest): Promise<ExternalResponse> {
  const { address, mark, method, range } = request;
  if (mark || !film.isOwn(address)) return ask(film, request, mark ? undefined : range);
  if (film.wholeFile) return askWholeFile(film, request, range);
  const began = performance.now();
  const response = withWholeLength(request, await askOnceFree(film, request, range));
  if (method !== 'GET' || range !== 'bytes=0-') return response;
  const first = await asFirstPart(film, request, response, Math.round(performance.now() - began));
  return withIndexInReach(film, request, first);
}

/**
 * Asks once. A host that allows one connection refuses the next or keeps it waiting. Players keep some that they don't
 * read from at the moment, so those are closed then, and `carry` opens them anew when they are read.
 */
export async function ask(film: Film, request: RangeRequest, range: string | undefined): Promise<ExternalResponse> {
  const { address, method, signal, downloads } = request;
  if (address.startsWith('file:')) return askFile(address, range, downloads);
  const headers = film.headersFor(address);
  if (range) headers.range = range;
  const onProcessing = () => film.traffic.add(PROCESSING_BYTES);
  const clock = setInterval(() => film.closeIdle(), KEPT_WAITING_MS);
  const asked = fetchExternal({ url: address, method, headers, plain: true, redirect: 'manual', signal, onProcessing });
  const response = await asked.finally(() => clearInterval(clock));
  if (TOO_MANY.has(response.status)) film.closeIdle();
  return response;
}

/** Asks again while a host may still count a connection that has ended. */
async function askOnceFree(film: Film, request: RangeRequest, range: string | undefined): Promise<ExternalResponse> {
  const isChannel = film.hasBegun && !film.hasEnd;
  const refusals = isChannel ? BUSY : TOO_MANY;
  // Otherwise only the search for subtitles may have asked for the file, just before.
  const hasSent = film.hasBegun || hasJustSentFile(request.address);
  for (const ms of hasSent ? UNTIL_FREE_MS : UNTIL_FREE_MS.slice(0, 2)) {
    const response = await ask(film, request, range);
    if (!refusals.has(response.status)) return response;
    response.body.destroy();
    await wait(ms, undefined, { signal: request.signal });
  }
  return ask(film, request, range);
}

async function askWholeFile(film: Film, request: RangeRequest, range: string | undefined): Promise<ExternalResponse> {
  const file = await film.wholeFile;
  return file ? file.answer(range, request.signal, (bytes) => film.traffic.add(bytes)) : ask(film, request, range);
}

/**
 * Some hosts send the whole film to whoever asks for it from its beginning on, and do not say that they give parts too.
 * Players would then read all of it up to where they are to begin.
 */
async function asFirstPart(
  film: Film,
  request: RangeRequest,
  response: ExternalResponse,
  tookMs: number,
): Promise<ExternalResponse> {
  const { status, headers } = response;
  const length = Number(headers['content-length']);
  const isSilent = status === 200 && headers['accept-ranges'] === undefined && length > 1;
  if (!isSilent) return response;
  film.supportsRanges ??= tryPart(film, request, Math.min(TRY_PART_MS + TRY_PART_FACTOR * tookMs, TRY_PART_AT_MOST_MS));
  if (!(await film.supportsRanges)) return response;
  const range = { 'accept-ranges': 'bytes', 'content-range': `bytes 0-${length - 1}/${length}` };
  return { ...response, status: 206, headers: { ...headers, ...range } };
}

/** Undefined when the host does not say: it may allow no second connection, or be too far away to answer in time. */
async function tryPart(
  film: Film,
  request: RangeRequest,
  timeoutMs: number,
  askFor = ask,
): Promise<boolean | undefined> {
  const signal = withTimeout(film.ended, timeoutMs);
  const part = await askFor(film, { ...request, signal }, 'bytes=1-1').catch(() => null);
  part?.body.destroy();
  return part && !BUSY.has(part.status) ? isPart(part, 1, 1) : undefined;
}

/** Players can't begin a film whose index comes last before they have read that, and then need parts. */
async function withIndexInReach(
  film: Film,
  request: RangeRequest,
  response: ExternalResponse,
): Promise<ExternalResponse> {
  const { status, headers, body } = response;
  if (status !== 200 || !headers['content-length']) return response;
  if (headers['accept-ranges'] !== 'none' && !film.supportsRanges) return response;
  if (!hasIndexLast(await peek(body, MP4_HEAD_BYTES, request.signal))) return response;
  body.destroy();
  // A host that has not said whether it gives parts may do so once no other connection is open.
  if (film.supportsRanges && (await film.supportsRanges) === undefined) {
    film.supportsRanges = tryPart(film, request, TRY_PART_AT_MOST_MS, askOnceFree);
    if (await film.supportsRanges)
      return asFirstPart(film, request, await askOnceFree(film, request, request.range), 0);
  }
  film.wholeFile ??= WholeFile.open(request.home, headers, (signal) => ask(film, { ...request, signal }, undefined));
  return askWholeFile(film, request, request.range);
}

/** Browsers take no part of a film whose length its host leaves open, though one without an end reaches to the film's. */
function withWholeLength({ range = '' }: RangeRequest, response: ExternalResponse): ExternalResponse {
  const [, part, end] = /^(bytes \d+-(\d+))\/\*$/.exec(response.headers['content-range'] ?? '') ?? [];
  if (!part || !/^bytes=\d+-$/.test(range)) return response;
  return { ...response, headers: { ...response.headers, 'content-range': `${part}/${Number(end) + 1}` } };
}

/**
 * Whether an answer begins at `start` and can't be longer than `maxBytes`. What went beyond the length that we have
 * promised, the browser would take for the companion's answer to its next request: a script of the page, say.
 */
export function isPart({ status, headers }: ExternalResponse, start: number, maxBytes: number): boolean {
  const begins = headers['content-range']?.startsWith(`bytes ${start}-`) ?? false;
  return status === 206 && begins && Number(headers['content-length']) <= maxBytes;
}

/** The first bytes of a body, which keeps them. Fewer than `length` when it ends, breaks or is given up before. */
export function peek(body: Readable, length: number, signal: AbortSignal): Promise<Buffer> {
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
