import { isFinalFailure } from '../failureStatus';
import type { LibraryItem } from '../items/libraryItem';

interface SimklTitle {
  imdbId: string;
  type: 'movie' | 'series';
}

/** A change to send to Simkl. "watchlist" is Simkl's plan-to-watch list. */
export type SimklWrite =
  (SimklTitle & { kind: 'watched'; watched: boolean }) | (SimklTitle & { kind: 'watchlist'; remove: boolean });

/** Prefix of the storage key, followed by the profile's id. */
export const SIMKL_WRITES_KEY = 'pending_simkl_writes_';

/** A write for each kind and title; a later one replaces it. */
export type SimklWriteQueue = Readonly<Record<string, SimklWrite>>;

const simklWriteKey = ({ kind, imdbId }: SimklWrite): string => `${kind}:${imdbId}`;

export const queueSimklWrite = (queue: SimklWriteQueue, write: SimklWrite): SimklWriteQueue => ({
  ...queue,
  [simklWriteKey(write)]: write,
});

const stateOf = (write: SimklWrite) => (write.kind === 'watched' ? write.watched : write.remove);

const sameSimklWrite = (a: SimklWrite, b: SimklWrite): boolean =>
  simklWriteKey(a) === simklWriteKey(b) && a.type === b.type && stateOf(a) === stateOf(b);

/** Removes the write, unless a newer one has replaced it meanwhile. */
export function settleSimklWrite(queue: SimklWriteQueue, write: SimklWrite): SimklWriteQueue {
  const { [simklWriteKey(write)]: queued, ...others } = queue;
  return queued && sameSimklWrite(queued, write) ? others : queue;
}

/** Whether another device has undone the change since. `row` is the title's library row after a sync. */
export function isSimklWriteOutdated(write: SimklWrite, row: LibraryItem | undefined): boolean {
  if (write.kind === 'watched') return row !== undefined && (row.watched === true) !== write.watched;
  const isSaved = row !== undefined && row.isInLibrary !== false;
  return isSaved === write.remove;
}

export const isSimklWriteSettled = isFinalFailure(400, 403, 404, 422);

function readWrite(value: unknown): SimklWrite | undefined {
  const { kind, imdbId, type, watched, remove } = (value ?? {}) as Record<string, unknown>;
  if (typeof imdbId !== 'string' || !/^tt\d+$/.test(imdbId) || (type !== 'movie' && type !== 'series'))
    return undefined;
  if (kind === 'watched' && typeof watched === 'boolean') return { kind, imdbId, type, watched };
  if (kind === 'watchlist' && typeof remove === 'boolean') return { kind, imdbId, type, remove };
  return undefined;
}

export function parseSimklQueue(value: unknown): SimklWriteQueue {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return {};
  const writes = Object.values(value).map(readWrite);
  return Object.fromEntries(writes.flatMap((write) => (write ? [[simklWriteKey(write), write]] : [])));
}
