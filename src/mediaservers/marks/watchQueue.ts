import { asRecord, recordsIn } from '#/core/values/records';
import type { MarkedTitle } from '#/library/libraryEvents';

/** A mark that a server has not got yet. */
export interface WatchQueueItem {
  entryId: string;
  target: MarkedTitle;
  played: boolean;
  /** Epoch milliseconds. */
  at: number;
}

const WATCH_QUEUE_CAP = 200;

export const watchKey = ({ entryId, target }: Pick<WatchQueueItem, 'entryId' | 'target'>): string =>
  [entryId, target.type, target.imdbId, target.season, target.episode].join('|');

export const dequeueWatch = (queue: readonly WatchQueueItem[], item: WatchQueueItem): WatchQueueItem[] =>
  queue.filter((other) => watchKey(other) !== watchKey(item));

/** The latest mark of a title takes the place of an earlier one. Beyond the cap the oldest go. */
export const enqueueWatch = (queue: readonly WatchQueueItem[], item: WatchQueueItem): WatchQueueItem[] =>
  [...dequeueWatch(queue, item), item].slice(-WATCH_QUEUE_CAP);

export function readWatchQueue(stored: unknown): WatchQueueItem[] {
  return recordsIn(stored).flatMap(({ entryId, target, played, at }) => {
    const { imdbId, type, season, episode } = asRecord(target);
    if (typeof entryId !== 'string' || typeof played !== 'boolean' || typeof at !== 'number') return [];
    if (typeof imdbId !== 'string' || (type !== 'movie' && type !== 'series')) return [];
    const place = typeof season === 'number' && typeof episode === 'number' && { season, episode };
    return { entryId, target: { imdbId, type, ...place }, played, at };
  });
}
