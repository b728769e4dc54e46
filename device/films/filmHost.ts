import { Readable } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';
import { type ExternalFailure, type ExternalResponse, fetchExternal, mayBeAtLimit, withTimeout } from '../externalHttp';
import type { Film } from './film';
import { openLocalFile } from './localFiles';
import { findIndexEnd } from './mp4Index';
import type { PlaylistMark } from './playlists/playlists';
import { WholeFile } from './wholeFile';

/** Counted as traffic, so that a player doesn't give up on a host that is still preparing its response. */
const PROCESSING_BYTES = 'HTTP/1.1 102 Processing\r\n\r\n'.length;
/** Many live TV hosts allow one connection, and still refuse a new one for seconds after it has closed. */
const BUSY_RETRY_DELAYS_MS = [200, 400, 900, 2000, 3000];
/** How hosts refuse a connection beyond their limit: with one of these statuses, or by closing it. */
const REFUSALS = new Set<number | string>([401, 403, 409, 423, 429, 458, 503, 509, 'reset']);
/** Statuses that only mean too many connections. The other refusals can also mean an expired or single-use link. */
const OVERLOAD_STATUSES = new Set<number | string>([429, 458, 503, 509]);
/** Hosts limit requests per ten seconds or per minute: the first four delays add up to the one, and all to the other. */
const LIMIT_RETRY_DELAYS_MS = [1000, 2000, 3000, 4000, 10_000, 20_000, 20_000];
/** How long a film without a first segment waits for a limit, which may be a daily one. */
const MAX_FIRST_WAIT_MS = 10_000;
/** The longest retry delay for a film that hasn't begun, if its link may have expired. */
const MAX_REFUSAL_DELAY_MS = 2000;
/** The longest retry delay for a film that hasn't begun, if its host is overloaded by others. */
const MAX_OVERLOAD_DELAY_MS = 400;
/** Idle connections are closed if the host doesn't respond within this time, since it may allow only one. */
const CLOSE_IDLE_AFTER_MS = 3000;
/**
 * `testRangeSupport` times out after `RANGE_TEST_MS` plus `RANGE_TEST_FACTOR` times the film's own response time. A
 * host that allows only one connection may never respond to the test.
 */
const RANGE_TEST_MS = 3000;
const RANGE_TEST_FACTOR = 3;
const MAX_RANGE_TEST_MS = 10_000;
const MP4_HEAD_BYTES = 1024;

export interface RangeRequest {
  /** External URL. */
  address: string;
  /** The requested playlist. Undefined for other requests. */
  mark?: PlaylistMark;
  /** Whether ffmpeg sent the request, not the browser. */
  isForProgram: boolean;
  method: string;
  range?: string;
  signal: AbortSignal;
  /** Downloads folder, the only one that "file://" URLs can access. */
  downloads: string;
  /** Folder for the local copy of an open film. */
  home: string;
}

/**
 * Requests a range of the film. Players need ranges and several connections at once, so this works around hosts that
 * allow only one connection, don't declare their range support, or send whole files only.
 */
export async function requestRange(film: Film, request: RangeRequest): Promise<ExternalResponse> {
  const { address, mark, isForProgram, method, range } = request;
  const isFilm = film.isOwn(address);
  if (mark || !isFilm) {
    const send = () => sendRequest(film, request, mark ? undefined : range);
    return isForProgram && !isFilm ? withinLimit(film, send, request.signal) : send();
  }
  if (film.wholeFile) return readWholeFile(film, request, range);
  if (method === 'GET' && range === 'bytes=0-') return requestBeginning(film, request);
  return withTotalSize(request, await sendWithRetries(film, request, range));
}

/**
 * Repeats a request while the host refuses it because of a limit. ffmpeg would skip all segments that are refused, up to
 * the end of the film.
 */
export async function withinLimit(
  film: Film,
  send: () => Promise<ExternalResponse>,
  signal: AbortSignal,
): Promise<ExternalResponse> {
  for (const ms of LIMIT_RETRY_DELAYS_MS) {
    const response = await send();
    const isTooLate = !film.hasSegments && performance.now() - film.openedAt > MAX_FIRST_WAIT_MS;
    if (response.status !== 429 || isTooLate) return response;
    response.body.destroy();
    await wait(ms, undefined, { signal });
  }
  return send();
}

async function requestBeginning(film: Film, request: RangeRequest): Promise<ExternalResponse> {
  const afterIndex = await requestAfterIndex(film, request);
  if (afterIndex) return afterIndex;
  const began = performance.now();
  const response = withTotalSize(request, await sendWithRetries(film, request, request.range));
  const tookMs = Math.round(performance.now() - began);
  const first = await withIndexInReach(film, request, await withRangeSupport(film, request, response, tookMs));
  if (!film.index || !request.isForProgram || first.status !== 206) return first;
  // The browser has sent the same request as ffprobe. Both would load the index at half the speed, so ffprobe gets it from
  // the browser's response. Should ffprobe read on, `streamBody` requests the rest.
  first.body.destroy();
  const index = await film.index;
  return index
    ? { ...first, body: Readable.from([index.bytes], { objectMode: false }) }
    : requestBeginning(film, request);
}

/** Requests only what follows the index, if another reader has loaded that. Otherwise, returns undefined. */
async function requestAfterIndex(film: Film, request: RangeRequest): Promise<ExternalResponse | undefined> {
  const index = await film.index;
  if (!index) return undefined;
  const { bytes, filmLength } = index;
  const range = `bytes=${bytes.length}-`;
  const response = withTotalSize({ ...request, range }, await sendWithRetries(film, request, range));
  const { status, headers, body } = response;
  if (status >= 300 && status !== 416) return response;
  const stated = headers['content-range'] ?? '';
  if (isRequestedRange(response, bytes.length, filmLength - bytes.length) && stated.endsWith(`/${filmLength}`)) {
    body.unshift(bytes);
    const length = bytes.length + Number(headers['content-length']);
    const whole = { 'content-length': String(length), 'content-range': stated.replace(/\d+/, '0') };
    return { ...response, headers: { ...headers, ...whole } };
  }
  // The host has replaced the film.
  body.destroy();
  film.index = undefined;
  return undefined;
}

/**
 * Sends a single request. A host that allows one connection refuses the next or leaves it waiting. Idle connections are
 * then closed, and `streamBody` reopens them on the next read.
 */
export async function sendRequest(
  film: Film,
  request: RangeRequest,
  range: string | undefined,
): Promise<ExternalResponse> {
  const { address, method, signal, downloads } = request;
  if (address.startsWith('file:')) return openLocalFile(address, range, downloads);
  const headers = film.headersFor(address);
  if (range) headers.range = range;
  const onProcessing = () => film.traffic.add(PROCESSING_BYTES);
  const clock = setInterval(() => film.closeIdle(), CLOSE_IDLE_AFTER_MS);
  const asked = fetchExternal({
    url: address,
    method,
    headers,
    cookies: film.cookies,
    plain: true,
    redirect: 'manual',
    signal,
    onProcessing,
  });
  const response = await asked.finally(() => clearInterval(clock));
  if (OVERLOAD_STATUSES.has(response.status)) film.closeIdle();
  return response;
}

/** How long to wait at most before a retry. 0 unless the host may have refused the request because of its limit. */
function maxRetryDelay(film: Film, request: RangeRequest, response: ExternalResponse | ExternalFailure): number {
  const { address, isForProgram } = request;
  // The film's URL may redirect to another link, which works at once.
  if (film.linkPath === film.pathOf(address)) return 0;
  if (!(response instanceof Error) && film.hasExpired(address, response)) return 0;
  const refusal = response instanceof Error ? response.reason : response.status;
  // The picture waits for ffprobe, so ffprobe doesn't wait until the browser's connection closes.
  const isAtLimit = mayBeAtLimit(address) && !(isForProgram && film.playsInBrowser);
  if (!OVERLOAD_STATUSES.has(refusal) && !(REFUSALS.has(refusal) && isAtLimit)) return 0;
  if (film.hasBegun) return Number.POSITIVE_INFINITY;
  if (!isAtLimit) return MAX_OVERLOAD_DELAY_MS;
  return OVERLOAD_STATUSES.has(refusal) ? Number.POSITIVE_INFINITY : MAX_REFUSAL_DELAY_MS;
}

async function sendWithRetries(
  film: Film,
  request: RangeRequest,
  range: string | undefined,
): Promise<ExternalResponse> {
  for (const delayMs of BUSY_RETRY_DELAYS_MS) {
    const response = await sendRequest(film, request, range).catch((error: ExternalFailure) => error);
    if (delayMs > maxRetryDelay(film, request, response)) {
      if (response instanceof Error) throw response;
      return response;
    }
    if (!(response instanceof Error)) response.body.destroy();
    film.closeIdle();
    await wait(delayMs, undefined, { signal: request.signal });
  }
  return sendRequest(film, request, range);
}

async function readWholeFile(film: Film, request: RangeRequest, range: string | undefined): Promise<ExternalResponse> {
  const file = await film.wholeFile;
  return file
    ? file.respond(range, request.signal, (bytes) => film.traffic.add(bytes))
    : sendRequest(film, request, range);
}

/**
 * Some hosts support ranges without declaring it, and send the whole film for "bytes=0-". Players would then read
 * everything up to their start position, so the response is turned into a partial one.
 */
async function withRangeSupport(
  film: Film,
  request: RangeRequest,
  response: ExternalResponse,
  tookMs: number,
): Promise<ExternalResponse> {
  const { status, headers } = response;
  const length = Number(headers['content-length']);
  const isSilent = status === 200 && headers['accept-ranges'] === undefined && length > 1;
  if (!isSilent) return response;
  film.supportsRanges ??= testRangeSupport(
    film,
    request,
    Math.min(RANGE_TEST_MS + RANGE_TEST_FACTOR * tookMs, MAX_RANGE_TEST_MS),
  );
  if (!(await film.supportsRanges)) return response;
  const range = { 'accept-ranges': 'bytes', 'content-range': `bytes 0-${length - 1}/${length}` };
  return { ...response, status: 206, headers: { ...headers, ...range } };
}

/** Whether the host supports ranges. Undefined if it refuses a second connection or responds too slowly. */
async function testRangeSupport(
  film: Film,
  request: RangeRequest,
  timeoutMs: number,
  send = sendRequest,
): Promise<boolean | undefined> {
  const signal = withTimeout(film.ended, timeoutMs);
  const part = await send(film, { ...request, signal }, 'bytes=1-1').catch(() => null);
  part?.body.destroy();
  return part && !REFUSALS.has(part.status) ? isRequestedRange(part, 1, 1) : undefined;
}

/**
 * Players need the index to start. If it is at the end of the file, they need range support, which a local copy
 * provides if the host doesn't.
 */
async function withIndexInReach(
  film: Film,
  request: RangeRequest,
  response: ExternalResponse,
): Promise<ExternalResponse> {
  const { status, headers, body } = response;
  if (status !== 200 || !headers['content-length']) return response;
  if (headers['accept-ranges'] !== 'none' && !film.supportsRanges) return response;
  if (findIndexEnd(await peek(body, MP4_HEAD_BYTES, request.signal)) !== Number.POSITIVE_INFINITY) return response;
  body.destroy();
  // The connection that is now closed may have blocked the first test request, so the test is repeated.
  if (film.supportsRanges && (await film.supportsRanges) === undefined) {
    film.supportsRanges = testRangeSupport(film, request, MAX_RANGE_TEST_MS, sendWithRetries);
    if (await film.supportsRanges)
      return withRangeSupport(film, request, await sendWithRetries(film, request, request.range), 0);
  }
  film.wholeFile ??= WholeFile.open(request.home, headers, (signal) =>
    sendRequest(film, { ...request, signal }, undefined),
  );
  return readWholeFile(film, request, request.range);
}

/** Browsers reject a range without the total size. An open range ends at the film's last byte, which gives the size. */
function withTotalSize({ range = '' }: RangeRequest, response: ExternalResponse): ExternalResponse {
  const [, part, end] = /^(bytes \d+-(\d+))\/\*$/.exec(response.headers['content-range'] ?? '') ?? [];
  if (!part || !/^bytes=\d+-$/.test(range)) return response;
  return { ...response, headers: { ...response.headers, 'content-range': `${part}/${Number(end) + 1}` } };
}

/**
 * Whether a response begins at `start` and is at most `maxBytes` long. The browser would read any excess bytes as the
 * companion's next response, for example as a script of the page.
 */
export function isRequestedRange({ status, headers }: ExternalResponse, start: number, maxBytes: number): boolean {
  const begins = headers['content-range']?.startsWith(`bytes ${start}-`) ?? false;
  return status === 206 && begins && Number(headers['content-length']) <= maxBytes;
}

/** Returns a body's first bytes without consuming them. Fewer than `length` if the body ends, fails or is aborted. */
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
    // The body's next reader handles its errors.
    body.on('error', () => {});
    body.on('readable', look).once('close', giveUp);
    signal.addEventListener('abort', giveUp);
    if (signal.aborted || body.destroyed) giveUp();
  });
}
