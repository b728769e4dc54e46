import { constants } from 'node:fs';
import { access, type FileHandle, open, rename, rm, stat, statfs } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { Readable } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';
import { isDiskFull } from '../diskFull';
import { type ExternalCause, type ExternalResponse, externalFailure, fetchExternal } from '../externalHttp';
import { watchSilence } from '../silence';
import { checkNetwork } from './networkCheck';
import { TRANSFER_CODES, type TransferFailure, type TransferReport } from './wire';

/** What is written down of a transfer, so that it goes on after a restart. */
export interface TransferRecord extends TransferReport {
  url: string;
  headers: Record<string, string>;
  networkCheck?: string;
  /** Tells the file that was begun from one that has taken its place. */
  etag?: string;
  modified?: string;
  /** Its host names one file anew with every answer, so only its bytes tell that it is still the same. */
  comparesBytes?: boolean;
  /** A digest of the address, which is forgotten when the transfer ends. */
  source: string;
  /** The page knows no more of it; the beginning of its file waits for another order. */
  isForgotten?: boolean;
}

/** Ends a transfer for good. */
export class TransferFailed extends Error {
  override name = 'TransferFailed';
  constructor(
    readonly failure: TransferFailure,
    /** A network that leads elsewhere looks the same. */
    readonly mayBeNetwork = false,
  ) {
    super(failure.text);
  }
}

/** Something that passes: the host is asked again after a while. */
class Hindrance extends Error {
  constructor(
    readonly failure: TransferFailure,
    /** Nobody's fault but the network's, which may be away for hours. */
    readonly isOffline = false,
    readonly mayBeNetwork = isOffline,
  ) {
    super(failure.text);
  }
}

/** Before each further try. A try that brings the file further than any before it starts the row anew. */
const WAITS_MS = [1000, 2000, 4000, 8000, 15_000, 30_000, 30_000, 30_000];
/** A host that never answered gets fewer. */
const TRIES_TO_BEGIN = 3;
const OFFLINE_WAIT_MS = 5000;
const SAVE_EVERY_MS = 2000;
/** A host that has not begun to answer by then is asked anew. */
const RESPONSE_MS = 30_000;
const NOTHING_BEHIND = 416;
/** Of the end of what is there. Compressed films do not agree in so much by chance. */
const COMPARED_BYTES = 64 * 1024;
const PASSING_STATUSES = new Set([408, 425, 429, 500, 502, 503, 504, 511]);
const OWN_HEADERS = /^(range|if-range|accept-encoding|connection|content-length|host)$/i;

const TEXTS: Record<ExternalCause, TransferFailure> = {
  dns: { text: 'Unable to resolve host' },
  refused: { text: 'Connection refused' },
  reset: { text: 'Connection reset' },
  timeout: { text: 'Connection timed out' },
  tls: { text: 'SSL certificate refused' },
  address: { text: 'Not an address' },
  redirects: { text: 'Too many redirects', code: TRANSFER_CODES.redirects },
  unknown: { text: 'Connection failed' },
};
const FINAL_CAUSES = new Set<ExternalCause>(['tls', 'address', 'redirects']);

function networkHindrance(error: unknown): Error {
  const { reason, message } = externalFailure(error);
  const failure = TEXTS[reason];
  if (FINAL_CAUSES.has(reason)) return new TransferFailed(failure, reason === 'tls');
  return new Hindrance(failure, /EAI_AGAIN|ENETUNREACH|ENETDOWN|EHOSTUNREACH/.test(message), true);
}

/** A disk that was taken out, or lets nothing be written any more since an error. */
const OF_WHOLE_DISK = new Set(['ENXIO', 'ENODEV', 'EIO', 'EROFS']);

async function onDisk<Result>(work: Promise<Result>): Promise<Result> {
  try {
    return await work;
  } catch (error) {
    if (isDiskFull(error)) throw noSpace();
    const { code = 'unknown' } = error as NodeJS.ErrnoException;
    throw new TransferFailed({
      text: `Could not write the file: ${code}`,
      code: OF_WHOLE_DISK.has(code) ? TRANSFER_CODES.noDevice : TRANSFER_CODES.file,
    });
  }
}

/** Where a disk was taken out, the folder is gone too, or is one that others may write to. */
async function nameGoneDisk({ failure }: TransferFailed, path: string): Promise<TransferFailed> {
  const isGone =
    failure.code === TRANSFER_CODES.file &&
    (await access(dirname(path), constants.W_OK).then(
      () => false,
      () => true,
    ));
  return new TransferFailed(isGone ? { ...failure, code: TRANSFER_CODES.noDevice } : failure);
}

const NO_FILM: TransferFailure = { text: 'The host sent no film' };
const CHANGED: TransferFailure = { text: 'The file has changed' };
const noSpace = () => new TransferFailed({ text: 'No space left', code: TRANSFER_CODES.noSpace });

interface FetchOptions {
  /** The whole file stands here once it is whole, and its beginning under the same name with ".part" until then. */
  path: string;
  signal: AbortSignal;
  /** Writes the record down, with the number of bytes that are sure to be on the disk. */
  save(received: number): Promise<void>;
  /** The host has answered. */
  begun(): void;
  /** The network is at fault, and is waited for. */
  offline(): void;
}

export const partOf = (path: string) => `${path}.part`;

/** Fetches a file to its end, however often the connection breaks, and keeps the record up to date. */
export async function fetchFile(record: TransferRecord, options: FetchOptions): Promise<void> {
  let furthest = record.received;
  for (let tries = 0; ; ) {
    try {
      return await tryOnce(record, options);
    } catch (error) {
      const { signal } = options;
      if (signal.aborted || !(error instanceof Hindrance || error instanceof TransferFailed)) throw error;
      const network = error.mayBeNetwork ? await checkNetwork(record.networkCheck, signal) : 'open';
      const isOffline =
        (error instanceof Hindrance && error.isOffline) ||
        network === 'wants login' ||
        // A link that has never worked may just as well be dead.
        (network === 'silent' && record.state !== 'PENDING');
      signal.throwIfAborted();
      if (isOffline) {
        options.offline();
        await wait(OFFLINE_WAIT_MS, undefined, { signal });
        continue;
      }
      if (error instanceof TransferFailed) throw await nameGoneDisk(error, options.path);
      if (record.received > furthest) tries = 0;
      furthest = Math.max(furthest, record.received);
      const most = record.state === 'PENDING' ? TRIES_TO_BEGIN : WAITS_MS.length;
      if (tries >= most) throw new TransferFailed(error.failure);
      await wait(WAITS_MS[tries++], undefined, { signal });
    }
  }
}

async function tryOnce(record: TransferRecord, options: FetchOptions): Promise<void> {
  const { path, signal, save } = options;
  const part = partOf(path);
  if (record.total > 0 && !(await sizeOf(part)) && (await sizeOf(path)) === record.total) {
    // Ended between the file's last step and the record's.
    record.received = record.total;
    return;
  }
  // Only the whole file's own name has been checked for links that lead elsewhere.
  const flags = constants.O_RDWR | constants.O_CREAT | (constants.O_NOFOLLOW ?? 0);
  const file = await onDisk(open(part, flags, 0o644));
  try {
    // What came after the last record may not have reached the disk when the computer went down.
    record.received = Math.min(record.received, (await file.stat()).size);
    if (record.total === 0 || record.received < record.total) {
      const response = await ask(record, signal);
      try {
        if (response.status === NOTHING_BEHIND) record.total = record.received;
        else await take(record, response, file, options);
      } finally {
        response.body.destroy();
      }
    }
  } finally {
    await file.close();
    await save(record.received);
  }
  const isCut = record.total > 0 ? record.received < record.total : await hasMore(record, signal);
  if (isCut) throw new Hindrance(TEXTS.reset);
  record.total = record.received;
  if (isPageOrEmpty(await beginningOf(part))) {
    forgetFile(record);
    await onDisk(rm(part));
    throw new TransferFailed(NO_FILM);
  }
  await onDisk(rename(part, path));
}

async function take(
  record: TransferRecord,
  response: ExternalResponse,
  file: FileHandle,
  { path, save, begun }: FetchOptions,
): Promise<void> {
  // A network that wants a login says so in the host's place, and what there is of the film must outlast that.
  if (await isPageResponse(response)) {
    if (record.received > 0) throw new Hindrance(NO_FILM, false, true);
    // The page compares this length with the film's: a far shorter answer is what a caching service sends while it is
    // still fetching the film.
    record.total = Number(response.headers['content-length']) || 0;
    throw new TransferFailed(NO_FILM, true);
  }
  const receivedBefore = record.received;
  await begin(record, response, path);
  const kept = record.received > 0 ? receivedBefore : 0;
  await onDisk(file.truncate(kept));
  await save(record.received);
  begun();
  await receive(record, response, file, kept, save);
}

/**
 * Where the rest of a file is asked for. With it comes the end of what is there wherever only that tells that the file is
 * still the same, as from a host that has named neither its version nor its length.
 */
const restFrom = ({ received, total, comparesBytes, etag, modified }: TransferRecord) =>
  comparesBytes || !(total || etag || modified) ? Math.max(0, received - COMPARED_BYTES) : received;

/** A host that states no length ends a film in the same way as it breaks it off. One that gives parts knows better. */
async function hasMore(record: TransferRecord, signal: AbortSignal): Promise<boolean> {
  if (record.received === 0) return false;
  // Asked for a version that it no longer knows, a host sends all of the file, as one does that gives no parts.
  const anyVersion = { ...record, comparesBytes: true };
  const { status, headers, body } = await request(anyVersion, signal);
  body.destroy();
  const { from, end } = rangeOf(headers);
  return status === 206 && from === restFrom(anyVersion) && end >= record.received;
}

/** "bytes 5-9/10"; a size that is not told is no number. */
function rangeOf(headers: ExternalResponse['headers']): { from: number; end: number; size: number } {
  const [, from, end, size] = /^bytes (\d+)-(\d+)\/(\d+|\*)/.exec(headers['content-range'] ?? '') ?? [];
  return { from: Number(from), end: Number(end), size: Number(size) };
}

/** Hosts send their error pages with status 200 too, and name films "text/html": only the bytes tell them apart. */
const isPageOrEmpty = (beginning: Buffer): boolean =>
  beginning.length === 0 || /^\s*(<[!?a-z]|\{\s*")/i.test(beginning.toString('utf8', 0, 512));

/** Also an empty answer. */
export const isPageResponse = async ({ status, body }: ExternalResponse): Promise<boolean> =>
  status === 200 && isPageOrEmpty(await peek(body));

async function beginningOf(path: string): Promise<Buffer> {
  const file = await onDisk(open(path));
  const { buffer, bytesRead } = await onDisk(file.read({ length: 512 }).finally(() => file.close()));
  return buffer.subarray(0, bytesRead);
}

/** The first bytes of a body, which stay in it. */
async function peek(body: Readable): Promise<Buffer> {
  const silence = watchSilence(body);
  silence.wait();
  try {
    await new Promise<void>((resolve, reject) => {
      // An empty body only ends.
      const settle = () => (body.errored ? reject(body.errored) : resolve());
      for (const event of ['readable', 'end', 'error', 'close']) body.once(event, settle);
      if (body.destroyed) settle();
    });
  } catch (error) {
    throw networkHindrance(error);
  } finally {
    silence.end();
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
    headers.range = `bytes=${restFrom(record)}-`;
    const version = !record.comparesBytes && versionOf(record);
    if (version) headers['if-range'] = version;
  }
  const timeout = new AbortController();
  const timer = setTimeout(() => timeout.abort(), RESPONSE_MS);
  const asked = { url: record.url, headers, plain: true, signal: AbortSignal.any([signal, timeout.signal]) };
  return fetchExternal(asked)
    .catch((error) => {
      throw timeout.signal.aborted ? new Hindrance(TEXTS.timeout, false, true) : networkHindrance(error);
    })
    .finally(() => clearTimeout(timer));
}

/** Answers with the film, or with `NOTHING_BEHIND` where all of it is there. */
async function ask(record: TransferRecord, signal: AbortSignal): Promise<ExternalResponse> {
  const response = await request(record, signal);
  const { status, headers } = response;
  if (status === 200 || status === 206) return response;
  response.body.destroy();
  if (status === NOTHING_BEHIND && record.received > 0) {
    // Some hosts state a length that their film does not have.
    if (headers['content-range'] === `bytes */${record.received}`) return response;
    forgetFile(record);
    throw new Hindrance(CHANGED);
  }
  const failure = { text: `HTTP ${status}`, code: status };
  throw PASSING_STATUSES.has(status) ? new Hindrance(failure) : new TransferFailed(failure);
}

/** By which a host is asked for the rest of this very file, and for all of it where it has another one. */
const versionOf = ({ etag, modified }: TransferRecord) => (etag?.startsWith('"') ? etag : modified);

function forgetFile(record: TransferRecord): void {
  record.received = 0;
  record.total = 0;
  delete record.etag;
  delete record.modified;
}

/** Decides whether the answer continues what is there. If not, the file starts afresh: it is never pieced together. */
async function begin(record: TransferRecord, { status, headers }: ExternalResponse, path: string): Promise<void> {
  const { from, end, size } = rangeOf(headers);
  // Without the whole length in it, the answer to an open range still reaches to the end.
  const total = (status === 206 ? size || end + 1 : Number(headers['content-length'])) || 0;
  const { etag, 'last-modified': modified } = headers;
  const isSameLength = record.total === 0 || record.total === total;
  // The host has compared the version that it was asked for, and need not name it again.
  const fits = (kept?: string, named?: string) => !kept || kept === named || (!named && versionOf(record));
  if (record.received > 0 && isSameLength && !record.comparesBytes) {
    // Another file, or another name for this one: the next try compares them.
    record.comparesBytes = !(fits(record.etag, etag) && fits(record.modified, modified));
    if (record.comparesBytes) throw new Hindrance(CHANGED);
  }
  if (status === 206 && isSameLength && from === restFrom(record)) record.received = from;
  else {
    forgetFile(record);
    if (status === 206) throw new Hindrance(CHANGED);
  }
  Object.assign(record, { total, ...(etag && { etag }), ...(modified && { modified }) });
  const { bavail, bsize } = await onDisk(statfs(dirname(path)));
  if (total - record.received > bavail * bsize) throw noSpace();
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
  /** The bytes up to there are on the disk, and must be the same. */
  kept: number,
  save: (received: number) => Promise<void>,
): Promise<void> {
  const silence = watchSilence(body);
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
    // The end tells why.
    saving.catch(() => body.destroy());
  }, SAVE_EVERY_MS);
  const chunks = body[Symbol.asyncIterator]() as AsyncIterator<Buffer>;
  try {
    for (;;) {
      silence.wait();
      const { done, value } = await chunks.next().catch((error) => {
        throw networkHindrance(error);
      });
      silence.rest();
      if (done) return;
      const compared = value.subarray(0, Math.max(0, kept - record.received));
      if (!compared.equals(await bytesAt(file, record.received, compared.length))) {
        forgetFile(record);
        throw new Hindrance(CHANGED);
      }
      for (let written = 0; written < value.length; ) {
        const left = value.length - written;
        written += (await onDisk(file.write(value, written, left, record.received + written))).bytesWritten;
      }
      record.received += value.length;
    }
  } catch (error) {
    // A disk that refuses something may have lost what it had taken before, and says that only once, or never.
    if (error instanceof TransferFailed) saving = Promise.reject(error);
    throw error;
  } finally {
    silence.end();
    clearInterval(clock);
    try {
      await saving.then(saveAll);
    } finally {
      record.received = Math.min(record.received, saved);
    }
  }
}
