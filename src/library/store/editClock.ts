import type { Clock } from '#/core/clock';
import type { KeyValueStorage } from '#/core/storage';
import { asRecord } from '#/core/values/records';
import { isoTime, parseTime } from '#/core/values/times';
import { EDIT_STEP_MS } from '../items/libraryMarks';
import type { LibraryLists } from './libraryLists';

const KEY = 'kinzo.sync.datedAhead';
/** Used as `imdbId` for edits of the whole history. */
export const ALL_TITLES = '';
const MAX_TITLES = 200;

/**
 * Sets the dates of a title's edits: now, or just after its latest change or removal if that is dated in the future.
 * Such dates come from devices whose clock is ahead. The backend drops edits that look older than what they replace.
 */
export function createEditClock(clock: Clock, storage: KeyValueStorage, lists: LibraryLists) {
  /** Times of the last removal, by `imdbId`. Stored separately, since a removal may leave no record with a date. */
  const readRemovals = () => asRecord(storage.getJSON(KEY)) as Record<string, number>;

  function editTime(imdbId: string, changedTimes: readonly (number | undefined)[], now = clock.now()): string {
    const dismissals = lists.of(lists.loadedId()).cwDismissals.filter((other) => other.imdbId === imdbId);
    const dismissedTimes = dismissals.map(({ dismissedAt }) => parseTime(dismissedAt));
    const removals = readRemovals();
    const earlierTimes = [removals[imdbId], removals[ALL_TITLES], ...dismissedTimes, ...changedTimes];
    const latest = Math.max(0, ...earlierTimes.map((at) => at ?? 0));
    return isoTime(latest <= now ? now : latest + EDIT_STEP_MS);
  }

  /** Like `editTime`, but also stores the time, since the edit may delete the record that would hold it. */
  function removalTime(imdbId: string, changedTimes: readonly (number | undefined)[]): string {
    const time = editTime(imdbId, changedTimes);
    const { [imdbId]: _, ...others } = readRemovals();
    const newest = Object.entries({ ...others, [imdbId]: Date.parse(time) }).sort(([, a], [, b]) => b - a);
    // Drops the oldest entries over the limit. ALL_TITLES, which applies to every title, keeps their latest time.
    const [dropped] = newest.splice(MAX_TITLES);
    const removals = Object.fromEntries(newest);
    if (dropped) removals[ALL_TITLES] = Math.max(dropped[1], removals[ALL_TITLES] ?? 0);
    storage.setJSON(KEY, removals);
    return time;
  }

  return { editTime, removalTime };
}

export type EditClock = ReturnType<typeof createEditClock>;
