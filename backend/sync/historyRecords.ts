import { type Clock, isoTime, timeOf } from '../clock';
import type { Store } from '../store/store';
import type { Changes, Writer } from './changes';
import { type HistoryRow, keyOf, touchedTime, watchedTime } from './historyRow';

export type HistoryRecords = ReturnType<typeof createHistoryRecords>;

/** Keeps the rows of each profile's history, and has the account's other devices hear of what becomes of them. */
export function createHistoryRecords(store: Store, clock: Clock, changes: Changes) {
  const history = store.table<HistoryRow>('history');

  const recordSaved = (writer: Writer, profileId: string, row: HistoryRow) =>
    changes.record(writer, { profileId, resource: 'history', resourceId: keyOf(row) });

  /** Has the writer's own device ask for the row again, though it has changed it for itself. */
  const repeat = (writer: Writer, profileId: string, row: HistoryRow) =>
    changes.repeat(writer, profileId, 'history', keyOf(row));

  /**
   * Deletes a row without telling the devices that are connected: they find out when they ask.
   *
   * Earlier versions of the app keep a row that is later than its deletion. A tablet whose clock is an hour ahead saves a
   * film at nine, dated ten o'clock. When someone deletes it at five past nine, the deletion has to say ten as well, or the
   * film stays on their other devices.
   */
  function erase(writer: Writer, profileId: string, row: HistoryRow, at: number) {
    const changedAt = Math.max(at, watchedTime(row));
    history.delete(profileId, keyOf(row));
    changes.record(writer, { profileId, resource: 'history', resourceId: keyOf(row), deleted: true, changedAt });
  }

  return {
    list: (profileId: string) => [...history.of(profileId).values()],
    get: (profileId: string, key: string) => history.get(profileId, key),

    save(writer: Writer, profileId: string, rows: HistoryRow[]) {
      for (const row of rows) {
        history.set(profileId, keyOf(row), row);
        recordSaved(writer, profileId, row);
      }
      const [first, ...more] = rows;
      if (first) changes.tell(writer, { resource: 'history', profileId, data: more.length ? null : first });
    },

    /** For a mark on what has been seen, which stays as it was. */
    markAgain(writer: Writer, profileId: string, row: HistoryRow, at: number) {
      const markedAt = isoTime(Math.max(at, timeOf(row.markedAt) ?? 0));
      history.set(profileId, keyOf(row), { ...row, markedAt });
      recordSaved(writer, profileId, row);
    },

    /** For what only the account has to know of a row. */
    saveQuietly: (profileId: string, row: HistoryRow) => history.set(profileId, keyOf(row), row),

    remove(writer: Writer, profileId: string, rows: HistoryRow[], at = clock.now()) {
      for (const row of rows) {
        const { imdbId, season = null, episode = null } = row;
        erase(writer, profileId, row, at);
        changes.tell(writer, { resource: 'history', profileId, data: { imdbId, season, episode, deleted: true } });
      }
    },

    erase,
    repeat,

    /**
     * Those rows that a deletion or mark of that time still applies to. A phone without a network clears its history at
     * nine, and the account hears of it at ten: what a tablet played in between stays. The phone has removed that too, so
     * it is sent there again.
     */
    untouchedSince(writer: Writer, profileId: string, rows: HistoryRow[], at: number): HistoryRow[] {
      return rows.filter((row) => {
        const receivedAt = changes.receivedAt(writer, profileId, 'history', keyOf(row));
        if (Math.min(touchedTime(row), receivedAt) <= at) return true;
        repeat(writer, profileId, row);
        return false;
      });
    },
  };
}
