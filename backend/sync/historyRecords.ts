import { type Clock, isoTime, parseTime } from '../clock';
import type { Store } from '../store/store';
import type { ChangeOrigin, Changes } from './changes';
import { type HistoryRow, keyOf, touchedTime, watchedTime } from './historyRow';

export type HistoryRecords = ReturnType<typeof createHistoryRecords>;

/** Stores the rows of each profile's history, and notifies the account's other devices of changes. */
export function createHistoryRecords(store: Store, clock: Clock, changes: Changes) {
  const history = store.table<HistoryRow>('history');

  const recordSaved = (origin: ChangeOrigin, profileId: string, row: HistoryRow) =>
    changes.record(origin, { profileId, resource: 'history', resourceId: keyOf(row) });

  /** Makes the calling device fetch the row again, since its own change to the row wasn't applied. */
  const repeat = (origin: ChangeOrigin, profileId: string, row: HistoryRow) =>
    changes.repeat(origin, profileId, 'history', keyOf(row));

  /**
   * Deletes a row without notifying connected devices, which learn of it at their next sync.
   *
   * The deletion is never dated earlier than the row, whose date may come from a clock that is ahead: earlier versions
   * of the app ignore deletions that are older than the row.
   */
  function erase(origin: ChangeOrigin, profileId: string, row: HistoryRow, at: number) {
    const changedAt = Math.max(at, watchedTime(row));
    history.delete(profileId, keyOf(row));
    changes.record(origin, { profileId, resource: 'history', resourceId: keyOf(row), deleted: true, changedAt });
  }

  const emit = (origin: ChangeOrigin, profileId: string) =>
    changes.emit(origin, { resource: 'history', profileId, data: null });

  return {
    list: (profileId: string) => [...history.of(profileId).values()],
    get: (profileId: string, key: string) => history.get(profileId, key),

    save(origin: ChangeOrigin, profileId: string, rows: HistoryRow[]) {
      for (const row of rows) {
        history.set(profileId, keyOf(row), row);
        recordSaved(origin, profileId, row);
      }
      if (rows.length > 0) emit(origin, profileId);
    },

    /** Stores the time of a new mark on a row that already counts as watched. */
    markAgain(origin: ChangeOrigin, profileId: string, row: HistoryRow, at: number) {
      const markedAt = isoTime(Math.max(at, parseTime(row.markedAt) ?? 0));
      history.set(profileId, keyOf(row), { ...row, markedAt });
      recordSaved(origin, profileId, row);
    },

    /** Saves a row without a new revision, for changes that devices don't need. */
    saveQuietly: (profileId: string, row: HistoryRow) => history.set(profileId, keyOf(row), row),

    remove(origin: ChangeOrigin, profileId: string, rows: HistoryRow[], at = clock.now()) {
      for (const row of rows) erase(origin, profileId, row, at);
      if (rows.length > 0) emit(origin, profileId);
    },

    erase,
    repeat,

    /**
     * Returns the rows that haven't changed since `at`, when a device deleted or marked them offline. The others are
     * sent to that device again, since it has changed its local copies of them too.
     */
    untouchedSince(origin: ChangeOrigin, profileId: string, rows: HistoryRow[], at: number): HistoryRow[] {
      return rows.filter((row) => {
        const receivedAt = changes.receivedAt(origin, profileId, 'history', keyOf(row));
        if (Math.min(touchedTime(row), receivedAt) <= at) return true;
        repeat(origin, profileId, row);
        return false;
      });
    },
  };
}
