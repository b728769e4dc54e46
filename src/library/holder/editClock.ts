import type { Clock } from '#/core/clock';
import type { KeyValueStorage } from '#/core/storage';
import { asRecord } from '#/core/values/records';
import { isoTime, timeOf } from '#/core/values/times';
import type { LibraryLists } from './libraryLists';

const KEY = 'kinzo.sync.datedAhead';
/** In place of a title, for an edit of the whole history. */
export const EVERY_TITLE = '';

/**
 * Says when an edit of a title counts as made: now, but after the records that it changes and after the title was taken
 * off a list. Those may come from a device whose clock is ahead of this one's, and the account would drop an edit that
 * seems older than what it replaces.
 */
export function createEditClock(clock: Clock, storage: KeyValueStorage, lists: LibraryLists) {
  /** Edits that were dated ahead, by title. One that removed its records leaves nothing else to go by. */
  const readAhead = () => asRecord(storage.getJSON(KEY)) as Record<string, number>;

  return function editTime(imdbId: string, changedTimes: readonly (number | undefined)[], now = clock.now()): string {
    const dismissal = lists.of(lists.loadedId()).cwDismissals.find((other) => other.imdbId === imdbId);
    const ahead = readAhead();
    const known = [ahead[imdbId], ahead[EVERY_TITLE], timeOf(dismissal?.dismissedAt), ...changedTimes];
    const latest = Math.max(0, ...known.map((at) => at ?? 0));
    if (latest <= now) return isoTime(now);
    const stillAhead = Object.entries(ahead).filter(([, at]) => at > now);
    storage.setJSON(KEY, { ...Object.fromEntries(stillAhead), [imdbId]: latest + 1 });
    return isoTime(latest + 1);
  };
}

export type EditClock = ReturnType<typeof createEditClock>;
