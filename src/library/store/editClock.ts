import type { Clock } from '#/core/clock';
import type { KeyValueStorage } from '#/core/storage';
import { asRecord } from '#/core/values/records';
import { isoTime, timeOf } from '#/core/values/times';
import type { LibraryLists } from './libraryLists';

const KEY = 'kinzo.sync.datedAhead';
/** In place of a title, for an edit of the whole history. */
export const EVERY_TITLE = '';
const MAX_TITLES = 200;
/** Some accounts keep whole seconds. */
const STEP_MS = 1000;

/**
 * Says when an edit of a title counts as made: now, but after the records that it changes and after whatever was removed
 * of the title before. Those may come from a device whose clock is ahead of this one's, or from the time before this one
 * was put right, and the account would drop an edit that seems older than what it replaces.
 */
export function createEditClock(clock: Clock, storage: KeyValueStorage, lists: LibraryLists) {
  /** When something was last removed of each title: nothing else may be left to go by. */
  const readRemovals = () => asRecord(storage.getJSON(KEY)) as Record<string, number>;

  function editTime(imdbId: string, changedTimes: readonly (number | undefined)[], now = clock.now()): string {
    const dismissals = lists.of(lists.loadedId()).cwDismissals.filter((other) => other.imdbId === imdbId);
    const dismissedTimes = dismissals.map(({ dismissedAt }) => timeOf(dismissedAt));
    const removals = readRemovals();
    const earlierTimes = [removals[imdbId], removals[EVERY_TITLE], ...dismissedTimes, ...changedTimes];
    const latest = Math.max(0, ...earlierTimes.map((at) => at ?? 0));
    return isoTime(latest <= now ? now : latest + STEP_MS);
  }

  /** For an edit that may leave no record. */
  function removalTime(imdbId: string, changedTimes: readonly (number | undefined)[]): string {
    const time = editTime(imdbId, changedTimes);
    const { [imdbId]: _, ...others } = readRemovals();
    const newest = Object.entries({ ...others, [imdbId]: Date.parse(time) }).sort(([, a], [, b]) => b - a);
    // What is too much counts for all titles: it is older than the rest.
    const [dropped] = newest.splice(MAX_TITLES);
    const removals = Object.fromEntries(newest);
    if (dropped) removals[EVERY_TITLE] = Math.max(dropped[1], removals[EVERY_TITLE] ?? 0);
    storage.setJSON(KEY, removals);
    return time;
  }

  return { editTime, removalTime };
}

export type EditClock = ReturnType<typeof createEditClock>;
