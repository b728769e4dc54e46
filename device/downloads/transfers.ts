import { createHash } from 'node:crypto';
import { mkdir, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { MAX_ACTIVE_DOWNLOADS } from '../../src/downloads/transfers/activeLimit';
import { fetchFile, partialPath, TransferFailedError, type TransferRecord } from './fetchFile';
import { type DiskWatch, pathFromUri, pathInDownloads } from './folder';
import {
  TRANSFER_CODES,
  type TransferCommand,
  type TransferFailure,
  type TransferReport,
  type TransferRequest,
} from './wire';

export interface Transfers {
  request(request: TransferRequest): Promise<void>;
  command(command: TransferCommand): Promise<void>;
  /** Stops and deletes all transfers of a file. */
  deleteFor(path: string): Promise<void>;
  reports(): TransferReport[];
  /** Bytes that running downloads still need on the disk, apart from `except`. */
  reservedBytes(except?: TransferRecord): number;
  /** Calls `listener` when a transfer's state changes, but not for progress. */
  onChange(listener: (report: TransferReport) => void): () => void;
  /** Stops all transfers. Unfinished ones resume at the next start. */
  close(): Promise<void>;
}

interface Transfer {
  record: TransferRecord;
  stop: AbortController;
  ended: Promise<void>;
}

const NO_DISK: TransferFailure = { text: 'Could not write the file: ENODEV', code: TRANSFER_CODES.noDevice };
const DISK_CODES = new Set<number | undefined>([TRANSFER_CODES.noSpace, TRANSFER_CODES.noDevice]);
const IDLE = { stop: new AbortController(), ended: Promise.resolve() };

/** Manages the companion's transfers. Each has a record file, and resumes from its partial download after a restart. */
export async function openTransfers(
  recordsFolder: string,
  downloads: string,
  isDiskOut: DiskWatch,
): Promise<Transfers> {
  const all = new Map<string, Transfer>();
  const listeners = new Set<(report: TransferReport) => void>();
  /** Downloads whose missing bytes are reserved on the disk, also while they reconnect. */
  const admitted = new Set<TransferRecord>();
  let isClosed = false;
  await mkdir(recordsFolder, { recursive: true, mode: 0o700 });

  // Runs requests, commands and the queue one at a time, so that two for the same file can't race.
  let queue: Promise<unknown> = Promise.resolve();
  const inTurn = (work: () => Promise<void>): Promise<void> => {
    const result = queue.then(work);
    queue = result.catch(() => {});
    return result;
  };

  const recordPath = (id: string) => join(recordsFolder, `${digestOf(id)}.json`);

  async function save(record: TransferRecord): Promise<void> {
    const path = recordPath(record.id);
    try {
      // Only the user can read the file, since URLs and headers of sources can contain credentials.
      await writeFile(`${path}.new`, JSON.stringify(record), { mode: 0o600, flush: true });
      await rename(`${path}.new`, path);
    } catch (error) {
      console.warn('A download could not be written down:', (error as NodeJS.ErrnoException).code);
      await rm(`${path}.new`, { force: true }).catch(() => {});
    }
  }

  const reservedBytes = (except?: TransferRecord) =>
    [...admitted].reduce((sum, record) => sum + (record === except ? 0 : missingBytes(record)), 0);

  function emit({ record }: Transfer): void {
    for (const listener of listeners) listener(reportOf(record));
  }

  async function run(transfer: Transfer): Promise<void> {
    const { record, stop } = transfer;
    let outcome: Pick<TransferRecord, 'state' | 'failure'> = { state: 'DONE' };
    /** The disk or the network has failed, so that queued downloads would fail in turn. */
    let wouldOthersFail = false;
    try {
      if (await isDiskOut()) throw new TransferFailedError(NO_DISK);
      await fetchFile(record, {
        path: await pathInDownloads(downloads, record.path),
        signal: stop.signal,
        save: (received) => save({ ...record, received }),
        reservedBytes: () => reservedBytes(record),
        onStart() {
          admitted.add(record);
          record.state = 'RUNNING';
          record.isOffline = false;
          emit(transfer);
        },
        onOffline() {
          if (record.isOffline) return;
          record.isOffline = true;
          emit(transfer);
        },
        isWatched: () => listeners.size > 0,
      });
    } catch (error) {
      if (stop.signal.aborted) return;
      const isExpected = error instanceof TransferFailedError;
      if (!isExpected) console.warn('A download failed:', error);
      const failure = isExpected ? error.failure : { text: 'Download failed' };
      outcome = { state: 'FAILED', failure };
      wouldOthersFail = DISK_CODES.has(failure.code) || (isExpected && error.mayBeNetwork);
      if (record.received === 0) await removePart(record);
    } finally {
      admitted.delete(record);
    }
    // Saved before the listeners are called, so that a crash can't undo a reported result.
    const ended = { ...record, ...outcome, isOffline: false, url: '', headers: {} };
    await save(ended);
    Object.assign(record, ended);
    emit(transfer);
    if (!wouldOthersFail) void inTurn(fillSlots);
  }

  /** Starts queued downloads, oldest first. An open page does that itself. */
  async function fillSlots(): Promise<void> {
    if (isClosed || listeners.size > 0) return;
    const transfers = [...all.values()];
    const running = transfers.filter(({ record }) => isActive(record)).length;
    const queued = transfers.filter(({ record }) => record.state === 'PAUSED' && record.queuedAt);
    queued.sort((a, b) => a.record.queuedAt! - b.record.queuedAt!);
    for (const next of queued.slice(0, Math.max(0, MAX_ACTIVE_DOWNLOADS - running))) await resume(next);
  }

  async function removePart(record: TransferRecord): Promise<void> {
    try {
      await rm(partialPath(await pathInDownloads(downloads, record.path)), { force: true });
    } catch (error) {
      // The disk error that failed the download can also prevent its removal.
      console.warn('The beginning of a download could not be removed:', (error as NodeJS.ErrnoException).code);
    }
  }

  function start(transfer: Transfer): void {
    transfer.stop = new AbortController();
    transfer.record.isOffline = false;
    transfer.ended = run(transfer);
  }

  async function resume(transfer: Transfer): Promise<void> {
    const { record } = transfer;
    Object.assign(record, { state: record.total > 0 ? 'RUNNING' : 'PENDING', queuedAt: undefined });
    await save(record);
    start(transfer);
    emit(transfer);
  }

  async function halt(transfer: Transfer): Promise<void> {
    transfer.stop.abort();
    await transfer.ended;
  }

  async function drop(transfer: Transfer): Promise<void> {
    const { record } = transfer;
    await halt(transfer);
    all.delete(record.id);
    await rm(recordPath(record.id), { force: true });
    await removePart(record);
  }

  /** Hides an unfinished transfer and keeps its partial file for the next request with the same id. */
  async function forget(transfer: Transfer): Promise<void> {
    const { record } = transfer;
    await halt(transfer);
    if (record.state === 'DONE' || record.received === 0) return drop(transfer);
    Object.assign(record, { state: 'FAILED', isForgotten: true, url: '', headers: {} });
    await save(record);
  }

  /** Returns the progress that a new request can resume. Its URL may be new, and may lead to another file. */
  async function resumableProgress(request: TransferRequest): Promise<Partial<TransferRecord>> {
    const last = all.get(request.id);
    if (!last) return {};
    await halt(last);
    const { path, state, received, total, etag, modified } = last.record;
    if (path === request.path && state !== 'DONE') {
      return { received, total, etag, modified, comparesBytes: !(etag || modified) };
    }
    await drop(last);
    return {};
  }

  for (const name of await readdir(recordsFolder)) {
    if (!name.endsWith('.json')) continue;
    const record = parseRecord(await readFile(join(recordsFolder, name), 'utf8'));
    if (!record) continue;
    const transfer = { record, ...IDLE };
    all.set(record.id, transfer);
  }
  for (const transfer of all.values()) if (isActive(transfer.record)) start(transfer);

  return {
    request: ({ isHeld, ...request }) =>
      inTurn(async () => {
        const path = await pathInDownloads(downloads, request.path);
        // The folder is created here, not when a transfer resumes: if the disk was removed since, `mkdir` would create
        // the folder on the parent disk. If `mkdir` fails, the transfer fails too.
        if (!(await isDiskOut(true))) await mkdir(dirname(path), { recursive: true }).catch(() => {});
        const begun = { received: 0, total: 0, ...(await resumableProgress(request)) };
        const state: TransferRecord['state'] = isHeld ? 'PAUSED' : 'PENDING';
        const queuedAt = isHeld ? Date.now() : undefined;
        const transfer = { record: { ...request, state, queuedAt, ...begun }, ...IDLE };
        all.set(request.id, transfer);
        await save(transfer.record);
        if (!isHeld) start(transfer);
      }),
    command: ({ id, ticket, command }) =>
      inTurn(async () => {
        const transfer = all.get(id);
        if (transfer?.record.ticket !== ticket) return;
        const { record } = transfer;
        if (command === 'pause' && isActive(record)) {
          await halt(transfer);
          // The transfer may have ended in the meantime.
          if (!isActive(record)) return;
          record.state = 'PAUSED';
          await save(record);
          emit(transfer);
        } else if (command === 'resume' && record.state === 'PAUSED') await resume(transfer);
        else if (command === 'stop') await drop(transfer);
        else if (command === 'forget') await forget(transfer);
      }),
    deleteFor: (path) =>
      inTurn(async () => {
        const isMeant = ({ record }: Transfer) => pathFromUri(record.path) === pathFromUri(path);
        for (const transfer of [...all.values()].filter(isMeant)) await drop(transfer);
      }),
    reports: () => [...all.values()].flatMap(({ record }) => (record.isForgotten ? [] : [reportOf(record)])),
    reservedBytes,
    onChange(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    close: () =>
      inTurn(async () => {
        isClosed = true;
        await Promise.all([...all.values()].map(halt));
      }),
  };
}

const digestOf = (text: string) => createHash('sha256').update(text).digest('hex');

function parseRecord(text: string): TransferRecord | null {
  try {
    return JSON.parse(text);
  } catch {
    // A corrupt record. The page treats its download as interrupted.
    return null;
  }
}

const isActive = ({ state }: TransferRecord) => state === 'PENDING' || state === 'RUNNING';

/** 0 if the length is unknown. */
const missingBytes = ({ total, received }: TransferRecord) => Math.max(0, total - received);

/** The part of the record that the page may know. */
function reportOf(record: TransferRecord): TransferReport {
  const { id, ticket, state, isOffline, received, total, path, notes, failure } = record;
  return { id, ticket, state, isOffline, received, total, path, notes, failure };
}
