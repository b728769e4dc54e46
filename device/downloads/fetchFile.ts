import { constants } from 'node:fs';
import { access, type FileHandle, open, rename, rm, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { Readable } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';
import { isPlaceholderTransfer } from '../../src/downloads/transfers/placeholderSize';
import { isDiskFull } from '../diskFull';
import { type ExternalFailureCause, type ExternalResponse, fetchExternal, toExternalFailure } from '../externalHttp';
import { freeSpace } from '../freeSpace';
import { createIdleTimeout } from '../idleTimeout';
import { checkNetwork } from './networkCheck';
import { TRANSFER_CODES, type TransferFailure, type TransferReport } from './wire';

/** A transfer as stored on disk, so that it resumes after a restart. */
export interface TransferRecord extends TransferReport {
  url: string;
  headers: Record<string, string>;
  declaredBytes?: number;
  networkCheck?: string;
  /** Identifies the partially downloaded version, in case the host replaces the file. */
  etag?: string;
  modified?: string;
  /**
   * Whether the next try compares bytes: once the host's `etag` or date has changed, since some hosts send a new `etag`
   * with every response, or if the partial file has neither and may come from another URL.
   */
  comparesBytes?: boolean;
  /** Hidden from the page. The partial file stays for the next request with the same id. */
  isForgotten?: boolean;
  /** Epoch milliseconds. Only set while the download waits for a slot, not if the user paused it. */
  queuedAt?: number;
}

/** Ends the transfer, without further retries. */
export class TransferFailedError extends Error {
  override name = 'TransferFailedError';
  constructor(
    readonly failure: TransferFailure,
    /** Whether the network may be the cause, such as a captive portal. `fetchFile` rules that out if it can. */
    readonly mayBeNetwork = false,
  ) {
    super(failure.text);
  }
}

class RetryableFailure extends Error {
  constructor(
    readonly failure: TransferFailure,
    readonly mayBeNetwork = false,
    /** The network is down, possibly for hours, so the retries aren't counted. */
    readonly isOffline = false,
  ) {
    super(failure.text);
  }
}

/** Waiting time before each retry. Starts over after a try that downloaded more than all earlier ones. */
const RETRY_DELAYS_MS = [1000, 2000, 4000, 8000, 15_000, 30_000, 30_000, 30_000];
/** Maximum number of retries for a host that has never responded. */
const MAX_FIRST_RETRIES = 3;
/**
 * For a host that doesn't send the file while no page is open. It may be restarting, and nobody waits for the result.
 * The retries take ten minutes, or longer if each one times out.
 */
const MAX_UNWATCHED_RETRIES = 25;
/** The retries take 30 s. The page gives up a download that hasn't grown for 75 s. */
const LAST_CHECK_RETRIES = 5;
const OFFLINE_WAIT_MS = 5000;
const SAVE_EVERY_MS = 2000;
const RESPONSE_TIMEOUT_MS = 30_000;
const RANGE_NOT_SATISFIABLE = 416;
/** How much of the partial file's end is compared on resuming. Two films never share that many bytes by chance. */
const COMPARED_BYTES = 64 * 1024;
const RETRYABLE_STATUSES = new Set([408, 425, 429, 500, 502, 503, 504, 511]);
const OWN_HEADERS = /^(range|if-range|accept-encoding|connection|content-length|host)$/i;

const TEXTS: Record<ExternalFailureCause, TransferFailure> = {
  dns: { text: 'Unable to resolve host' },
  refused: { text: 'Connection refused' },
  reset: { text: 'Connection reset' },
  timeout: { text: 'Connection timed out' },
  tls: { text: 'SSL certificate refused' },
  address: { text: 'Not an address' },
  redirects: { text: 'Too many redirects', code: TRANSFER_CODES.redirects },
  unknown: { text: 'Connection failed' },
};
const FINAL_CAUSES = new Set<ExternalFailureCause>(['tls', 'address', 'redirects']);

function networkFailure(error: unknown): Error {
  const { reason, message } = toExternalFailure(error);
  const failure = TEXTS[reason];
  if (FINAL_CAUSES.has(reason)) return new TransferFailedError(failure, reason === 'tls');
  return new RetryableFailure(failure, true, /EAI_AGAIN|ENETUNREACH|ENETDOWN|EHOSTUNREACH/.test(message));
}

/** Errors of a disk that was removed, or became read-only after a fault. */
const DISK_ERRORS = new Set(['ENXIO', 'ENODEV', 'EIO', 'EROFS']);

async function onDisk<Result>(work: Promise<Result>): Promise<Result> {
  try {
    return await work;
  } catch (error) {
    if (isDiskFull(error)) throw noSpace();
    const { code = 'unknown' } = error as NodeJS.ErrnoException;
    throw new TransferFailedError({
      text: `Could not write the file: ${code}`,
      code: DISK_ERRORS.has(code) ? TRANSFER_CODES.noDevice : TRANSFER_CODES.file,
    });
  }
}

/** Corrects the error code if the disk was removed, which leaves its folder missing or not writable. */
async function withDiskCode(failure: TransferFailure, path: string): Promise<TransferFailure> {
  const isGone =
    failure.code === TRANSFER_CODES.file &&
    (await access(dirname(path), constants.W_OK).then(
      () => false,
      () => true,
    ));
  return isGone ? { ...failure, code: TRANSFER_CODES.noDevice } : failure;
}

const NO_FILM: TransferFailure = { text: 'The host sent no film' };
const CHANGED: TransferFailure = { text: 'The file has changed' };
const NOT_READY: TransferFailure = { text: 'The host sent a clip: the film is not ready yet' };
const noSpace = () => new TransferFailedError({ text: 'No space left', code: TRANSFER_CODES.noSpace });

interface FetchOptions {
  /** Path of the finished file. Until then, it has the suffix ".part". */
  path: string;
  signal: AbortSignal;
  /** Stores the record. `received` counts only bytes that are flushed to disk. */
  save(received: number): Promise<void>;
  /** Called when the host starts to send the file. */
  onStart(): void;
  /** How much of the free space other running downloads still need. */
  reservedBytes(): number;
  /** Called when the download waits for the network. */
  onOffline(): void;
  /** Whether a page is open. */
  isWatched(): boolean;
}

export const partialPath = (path: string) => `${path}.part`;

/** Downloads a file, resuming after lost connections, and keeps `record` up to date. */
export async function fetchFile(record: TransferRecord, options: FetchOptions): Promise<void> {
  let furthest = record.received;
  for (let tries = 0; ; ) {
    let hasStarted = false;
    const onStart = () => {
      hasStarted = true;
      options.onStart();
    };
    try {
      return await tryOnce(record, { ...options, onStart });
    } catch (error) {
      const { signal } = options;
      if (signal.aborted || !(error instanceof RetryableFailure || error instanceof TransferFailedError)) throw error;
      const network = error.mayBeNetwork ? await checkNetwork(record.networkCheck, signal) : 'open';
      const isOffline =
        (error instanceof RetryableFailure && error.isOffline) ||
        network === 'wants login' ||
        // Doesn't count as offline if the host has never responded, since its URL may be wrong.
        (network === 'silent' && record.state !== 'PENDING');
      signal.throwIfAborted();
      if (isOffline) {
        options.onOffline();
        await wait(OFFLINE_WAIT_MS, undefined, { signal });
        continue;
      }
      const isNetworkSuspect = network !== 'open';
      if (error instanceof TransferFailedError) {
        throw new TransferFailedError(await withDiskCode(error.failure, options.path), isNetworkSuspect);
      }
      if (record.received > furthest) tries = 0;
      furthest = Math.max(furthest, record.received);
      const mostWatched = record.state === 'PENDING' ? MAX_FIRST_RETRIES : RETRY_DELAYS_MS.length;
      const most = hasStarted || options.isWatched() ? mostWatched : MAX_UNWATCHED_RETRIES;
      if (tries >= most) throw new TransferFailedError(error.failure, isNetworkSuspect);
      await wait(RETRY_DELAYS_MS[tries++] ?? RETRY_DELAYS_MS.at(-1), undefined, { signal });
    }
  }
}

async function tryOnce(record: TransferRecord, options: FetchOptions): Promise<void> {
  const { path, signal, save } = options;
  const part = partialPath(path);
  if (record.total > 0 && !(await sizeOf(part)) && (await sizeOf(path)) === record.total) {
    // The companion stopped after renaming the file and before saving the record.
    record.received = record.total;
    return;
  }
  // `pathInDownloads` has checked `path` for symbolic links, but not `part`. So a link there must not be followed.
  const flags = constants.O_RDWR | constants.O_CREAT | (constants.O_NOFOLLOW ?? 0);
  const file = await onDisk(open(part, flags, 0o644));
  try {
    // After a power failure, the file may be shorter than the record says.
    record.received = Math.min(record.received, (await file.stat()).size);
    if (record.total === 0 || record.received < record.total) {
      const response = await requestRest(record, signal);
      try {
        if (response.status === RANGE_NOT_SATISFIABLE) record.total = record.received;
        else await accept(record, response, file, options);
      } finally {
        response.body.destroy();
      }
    }
  } finally {
    await file.close();
    await save(record.received);
  }
  const isCut = record.total > 0 ? record.received < record.total : await hasMore(record, signal);
  if (isCut) throw new RetryableFailure(TEXTS.reset);
  record.total = record.received;
  if (isNoFilm(await beginningOf(part))) {
    forgetFile(record);
    await onDisk(rm(part));
    throw new TransferFailedError(NO_FILM);
  }
  await onDisk(rename(part, path));
}

async function accept(
  record: TransferRecord,
  response: ExternalResponse,
  file: FileHandle,
  { path, save, onStart, reservedBytes }: FetchOptions,
): Promise<void> {
  if (await isPageResponse(response)) {
    // Probably the login page of a captive portal. Keeps the partial file and retries.
    if (record.received > 0) throw new RetryableFailure(NO_FILM, true);
    // The app needs `total`: if it is far below the film's expected size, a debrid service is still fetching the film.
    record.total = Number(response.headers['content-length']) || 0;
    throw new TransferFailedError(NO_FILM, true);
  }
  const receivedBefore = record.received;
  matchPartialFile(record, response);
  const kept = record.received > 0 ? receivedBefore : 0;
  await onDisk(file.truncate(kept));
  await save(record.received);
  const free = await onDisk(freeSpace(dirname(path)));
  if (record.total - record.received > free - reservedBytes()) throw noSpace();
  onStart();
  await receive(record, response, file, kept, save);
}

/**
 * First byte of the next range request. If only a comparison of bytes can show that the host's file is unchanged, the
 * range includes the end of the partial file.
 */
const resumeOffset = ({ received, total, comparesBytes, etag, modified }: TransferRecord) =>
  comparesBytes || !(total || etag || modified) ? Math.max(0, received - COMPARED_BYTES) : received;

/**
 * Without a content length, a complete response looks like a broken one. A range request for more bytes tells them
 * apart.
 */
async function hasMore(record: TransferRecord, signal: AbortSignal): Promise<boolean> {
  if (record.received === 0) return false;
  // `comparesBytes` omits the header `if-range`. With that header, a host whose file has changed would send the whole
  // file, and so look like a host without range support.
  const anyVersion = { ...record, comparesBytes: true };
  // The host may be busy. Repeats only this request, since without range support, a new try would start over.
  for (const delay of [0, ...RETRY_DELAYS_MS.slice(0, LAST_CHECK_RETRIES)]) {
    await wait(delay, undefined, { signal });
    const { status, headers, body } = await request(anyVersion, signal);
    body.destroy();
    const { from, end } = rangeOf(headers);
    if (!RETRYABLE_STATUSES.has(status))
      return status === 206 && from === resumeOffset(anyVersion) && end >= record.received;
  }
  // The film is probably complete, since a response that breaks off usually ends with an error. The host may refuse every
  // further request.
  return false;
}

/** Parses "bytes 5-9/10". Missing numbers become NaN. */
function rangeOf(headers: ExternalResponse['headers']): { from: number; end: number; size: number } {
  const [, from, end, size] = /^bytes (\d+)-(\d+)\/(\d+|\*)/.exec(headers['content-range'] ?? '') ?? [];
  return { from: Number(from), end: Number(end), size: Number(size) };
}

/**
 * Checks the bytes, since some hosts send error pages with status 200, films as "text/html", or an HLS playlist although
 * the URL doesn't look like one.
 */
const isNoFilm = (beginning: Buffer): boolean =>
  beginning.length === 0 || /^\s*(<[!?a-z]|\{\s*"|#EXTM3U)/i.test(beginning.toString('utf8', 0, 512));

/** Whether the response is a web page, JSON, a playlist or empty instead of a film. */
export const isPageResponse = async ({ status, body }: ExternalResponse): Promise<boolean> =>
  status === 200 && isNoFilm(await peek(body));

async function beginningOf(path: string): Promise<Buffer> {
  const file = await onDisk(open(path));
  const { buffer, bytesRead } = await onDisk(file.read({ length: 512 }).finally(() => file.close()));
  return buffer.subarray(0, bytesRead);
}

/** Returns the first bytes of a body without consuming them. */
async function peek(body: Readable): Promise<Buffer> {
  const idleTimeout = createIdleTimeout(body);
  idleTimeout.start();
  try {
    await new Promise<void>((resolve, reject) => {
      // An empty body may emit only "end", not "readable".
      const settle = () => (body.errored ? reject(body.errored) : resolve());
      for (const event of ['readable', 'end', 'error', 'close']) body.once(event, settle);
      if (body.destroyed) settle();
    });
  } catch (error) {
    throw networkFailure(error);
  } finally {
    idleTimeout.end();
  }
  const first: Buffer | null = body.read();
  if (first) body.unshift(first);
  return first ?? Buffer.alloc(0);
}

async function sizeOf(path: string): Promise<number> {
  return (await stat(path).catch(() => null))?.size ?? 0;
}

async function request(record: TransferRecord, signal: AbortSignal): Promise<ExternalResponse> {
  const headers = Object.fromEntries(Object.entries(record.headers).filter(([name]) => !OWN_HEADERS.test(name)));
  if (record.received > 0) {
    headers.range = `bytes=${resumeOffset(record)}-`;
    const version = !record.comparesBytes && versionOf(record);
    if (version) headers['if-range'] = version;
  }
  const timeout = new AbortController();
  const timer = setTimeout(() => timeout.abort(), RESPONSE_TIMEOUT_MS);
  const asked = { url: record.url, headers, plain: true, signal: AbortSignal.any([signal, timeout.signal]) };
  return fetchExternal(asked)
    .catch((error) => {
      throw timeout.signal.aborted ? new RetryableFailure(TEXTS.timeout, true) : networkFailure(error);
    })
    .finally(() => clearTimeout(timer));
}

/** Returns a response with the file, or one with status 416 if all of it is downloaded already. */
async function requestRest(record: TransferRecord, signal: AbortSignal): Promise<ExternalResponse> {
  const response = await request(record, signal);
  const { status, headers } = response;
  if (status === 200 || status === 206) return response;
  response.body.destroy();
  if (status === RANGE_NOT_SATISFIABLE && record.received > 0) {
    rejectClip(record, Number(headers['content-range']?.split('/')[1]));
    // The file is complete, though the host had stated another length.
    if (headers['content-range'] === `bytes */${record.received}`) return response;
    forgetFile(record);
    throw new RetryableFailure(CHANGED);
  }
  const failure = { text: `HTTP ${status}`, code: status };
  throw RETRYABLE_STATUSES.has(status) ? new RetryableFailure(failure) : new TransferFailedError(failure);
}

/**
 * Value of `if-range`, where weak etags aren't allowed. The host sends the rest of this version, or all of a newer one.
 */
const versionOf = ({ etag, modified }: TransferRecord) => (etag?.startsWith('"') ? etag : modified);

/**
 * Throws if a clip such as "Limit reached" would replace the partial file, which is kept: the link may lead to the film
 * again later.
 */
function rejectClip({ received, total, declaredBytes = total }: TransferRecord, bytes: number): void {
  if (received > 0 && isPlaceholderTransfer(declaredBytes, bytes)) throw new TransferFailedError(NOT_READY);
}

function forgetFile(record: TransferRecord): void {
  record.received = 0;
  record.total = 0;
  delete record.etag;
  delete record.modified;
}

/**
 * Checks whether the response continues the partial file. If not, the download starts over, so that two versions never
 * mix.
 */
function matchPartialFile(record: TransferRecord, { status, headers }: ExternalResponse): void {
  const { from, end, size } = rangeOf(headers);
  // If the total size is missing, the range's end gives it: requests like "bytes=5-" ask for the rest of the file.
  const total = (status === 206 ? size || end + 1 : Number(headers['content-length'])) || 0;
  rejectClip(record, total);
  const { etag, 'last-modified': modified } = headers;
  const isSameLength = record.total === 0 || record.total === total;
  // A host that has compared `if-range` may omit the version in its response.
  const fits = (kept?: string, named?: string) => !kept || kept === named || (!named && versionOf(record));
  if (record.received > 0 && isSameLength && !record.comparesBytes) {
    // Either the file has changed, or only its etag. The next try compares the bytes to find out.
    record.comparesBytes = !(fits(record.etag, etag) && fits(record.modified, modified));
    if (record.comparesBytes) throw new RetryableFailure(CHANGED);
  }
  if (status === 206 && isSameLength && from === resumeOffset(record)) record.received = from;
  else {
    forgetFile(record);
    if (status === 206) throw new RetryableFailure(CHANGED);
  }
  Object.assign(record, { total, etag: etag || record.etag, modified: modified || record.modified });
}

async function bytesAt(file: FileHandle, position: number, length: number): Promise<Buffer> {
  if (length === 0) return Buffer.alloc(0);
  const { buffer, bytesRead } = await onDisk(file.read(Buffer.alloc(length), 0, length, position));
  return buffer.subarray(0, bytesRead);
}

async function receive(
  record: TransferRecord,
  { body }: ExternalResponse,
  file: FileHandle,
  /** Bytes on disk from earlier responses. Received bytes below this offset must match them. */
  kept: number,
  save: (received: number) => Promise<void>,
): Promise<void> {
  const idleTimeout = createIdleTimeout(body);
  let saved = record.received;
  let saving = Promise.resolve();
  const saveAll = async () => {
    const { received } = record;
    if (received === saved) return;
    await onDisk(file.datasync());
    await save(received);
    saved = received;
  };
  const clock = setInterval(() => {
    saving = saving.then(saveAll);
    // Ends the loop below, whose `finally` block then throws the error.
    saving.catch(() => body.destroy());
  }, SAVE_EVERY_MS);
  const chunks = body[Symbol.asyncIterator]() as AsyncIterator<Buffer>;
  try {
    for (;;) {
      idleTimeout.start();
      const { done, value } = await chunks.next().catch((error) => {
        throw networkFailure(error);
      });
      idleTimeout.pause();
      if (done) return;
      const compared = value.subarray(0, Math.max(0, kept - record.received));
      if (!compared.equals(await bytesAt(file, record.received, compared.length))) {
        forgetFile(record);
        throw new RetryableFailure(CHANGED);
      }
      for (let written = 0; written < value.length; ) {
        const left = value.length - written;
        written += (await onDisk(file.write(value, written, left, record.received + written))).bytesWritten;
      }
      record.received += value.length;
    }
  } catch (error) {
    // After a write error, earlier writes may be lost too, so `received` falls back to the last save.
    if (error instanceof TransferFailedError) saving = Promise.reject(error);
    throw error;
  } finally {
    idleTimeout.end();
    clearInterval(clock);
    try {
      await saving.then(saveAll);
    } finally {
      record.received = Math.min(record.received, saved);
    }
  }
}
