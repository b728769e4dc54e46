import { asRecord, recordsIn } from '#/core/values/records';
import type { MarkedTitle } from '#/library/libraryEvents';

/** A watched mark that hasn't reached its server yet. */
export interface WatchQueueItem {
  entryId: string;
  target: MarkedTitle;
  played: boolean;
  /** Epoch milliseconds. */
  at: number;
}

const WATCH_QUEUE_CAP = 200;

export const watchQueueItemKey = ({ entryId, target }: Pick<WatchQueueItem, 'entryId' | 'target'>): string =>
  [entryId, target.type, target.imdbId, target.season, target.episode].join('|');

export const dequeueWatch = (queue: readonly WatchQueueItem[], item: WatchQueueItem): WatchQueueItem[] =>
  queue.filter((other) => watchQueueItemKey(other) !== watchQueueItemKey(item));

/** Replaces an earlier mark of the same title. Above the cap, the oldest marks are dropped. */
export const enqueueWatch = (queue: readonly WatchQueueItem[], item: WatchQueueItem): WatchQueueItem[] =>
  [...dequeueWatch(queue, item), item].slice(-WATCH_QUEUE_CAP);

export function readWatchQueue(stored: unknown): WatchQueueItem[] {
  return recordsIn(stored).flatMap(({ entryId, target, played, at }) => {
    const { imdbId, type, title, season, episode } = asRecord(target);
    if (typeof entryId !== 'string' || typeof played !== 'boolean' || typeof at !== 'number') return [];
    if (typeof imdbId !== 'string' || (type !== 'movie' && type !== 'series')) return [];
    const numbers = typeof season === 'number' && typeof episode === 'number' && { season, episode };
    const name = typeof title === 'string' && { title };
    return { entryId, target: { imdbId, type, ...name, ...numbers }, played, at };
  });
}
