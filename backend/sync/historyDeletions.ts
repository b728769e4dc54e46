import { type Clock, deletionTime } from '../clock';
import type { Store } from '../store/store';
import type { Writer } from './changes';
import { type HistoryRow, isWatched, keyOf, watchedTime } from './historyRow';

/** A whole history, one row, the mark on a row, or those rows of a title that were seen to their end or were not. */
type Deleted = 'all' | `row ${string}` | `mark ${string}` | `finished ${string}` | `unfinished ${string}`;

export type HistoryDeletions = ReturnType<typeof createHistoryDeletions>;

/**
 * When something of a history was deleted, so that a save that was on its way meanwhile does not bring it back.
 *
 * A tablet whose clock is an hour ahead deletes a film at nine, and says ten o'clock. That holds against its own saves,
 * which are dated by the same clock. What others save from nine to ten is later than the deletion, and stays.
 */
export function createHistoryDeletions(store: Store, clock: Clock) {
  const times = store.table<number>('historyDeletions');
  const ofDevice = (what: Deleted, { deviceId }: Writer) => `${what} by ${deviceId}`;
  const raise = (profileId: string, key: string, at: number) =>
    times.set(profileId, key, Math.max(at, times.get(profileId, key) ?? 0));

  /** 0 for never. */
  const timeOf = (writer: Writer, profileId: string, what: Deleted) =>
    Math.max(times.get(profileId, what) ?? 0, times.get(profileId, ofDevice(what, writer)) ?? 0);

  return {
    note(writer: Writer, profileId: string, what: Deleted, at: number) {
      const forAll = deletionTime(clock, at);
      raise(profileId, what, forAll);
      if (at > forAll) raise(profileId, ofDevice(what, writer), at);
    },

    /** When the mark on this row was taken back; 0 for never. */
    markTakenBackAt: (writer: Writer, profileId: string, row: HistoryRow) =>
      timeOf(writer, profileId, `mark ${keyOf(row)}`),

    /**
     * Whether the row was deleted after it was watched. Deleting a title's unfinished rows never stops a finished one: at
     * the end of a film the app sends both at once. A film that is unwatched keeps its place.
     */
    isDeletedSince(writer: Writer, profileId: string, row: HistoryRow): boolean {
      const deletedAt = Math.max(
        timeOf(writer, profileId, 'all'),
        timeOf(writer, profileId, `row ${keyOf(row)}`),
        timeOf(writer, profileId, `${isWatched(row) ? 'finished' : 'unfinished'} ${row.imdbId}`),
      );
      return watchedTime(row) < deletedAt;
    },
  };
}
