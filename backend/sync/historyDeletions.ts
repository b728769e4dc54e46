import { type Clock, deletionTime } from '../clock';
import type { Store } from '../store/store';
import type { ChangeOrigin } from './changes';
import { type HistoryRow, isWatched, keyOf, watchedTime } from './historyRow';

/** The whole history, one row, the mark on a row, or a title's finished or unfinished rows. */
type Deleted = 'all' | `row ${string}` | `mark ${string}` | `finished ${string}` | `unfinished ${string}`;

export type HistoryDeletions = ReturnType<typeof createHistoryDeletions>;

/**
 * Stores when parts of a history were deleted, so that saves that arrive late don't restore them.
 *
 * If a device's clock is ahead, its deletions have dates in the future. Those dates apply only to the device's own
 * saves, which are dated by the same clock. For other devices the date is limited by `deletionTime`.
 */
export function createHistoryDeletions(store: Store, clock: Clock) {
  const times = store.table<number>('historyDeletions');
  const ofDevice = (what: Deleted, { deviceId }: ChangeOrigin) => `${what} by ${deviceId}`;
  const raise = (profileId: string, key: string, at: number) =>
    times.set(profileId, key, Math.max(at, times.get(profileId, key) ?? 0));

  /** 0 if never deleted. */
  const timeOf = (origin: ChangeOrigin, profileId: string, what: Deleted) =>
    Math.max(times.get(profileId, what) ?? 0, times.get(profileId, ofDevice(what, origin)) ?? 0);

  return {
    note(origin: ChangeOrigin, profileId: string, what: Deleted, at: number) {
      const forAll = deletionTime(clock, at);
      raise(profileId, what, forAll);
      if (at > forAll) raise(profileId, ofDevice(what, origin), at);
    },

    markTakenBackAt: (origin: ChangeOrigin, profileId: string, row: HistoryRow) =>
      timeOf(origin, profileId, `mark ${keyOf(row)}`),

    /**
     * Whether the row was deleted after it was watched. Deleting a title's unfinished rows doesn't affect a finished
     * one: at the end of a film, the app sends that deletion and the finished row together. Marking a film as unwatched
     * doesn't affect an unfinished row.
     */
    isDeletedSince(origin: ChangeOrigin, profileId: string, row: HistoryRow): boolean {
      const deletedAt = Math.max(
        timeOf(origin, profileId, 'all'),
        timeOf(origin, profileId, `row ${keyOf(row)}`),
        timeOf(origin, profileId, `${isWatched(row) ? 'finished' : 'unfinished'} ${row.imdbId}`),
      );
      return watchedTime(row) < deletedAt;
    },
  };
}
