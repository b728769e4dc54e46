import { isDeepStrictEqual } from 'node:util';
import { type Clock, deletionTime, isoTime, timeOf } from '../clock';
import { refusal } from '../http/refusal';
import type { Store } from '../store/store';
import type { Changes, Writer } from './changes';
import type { Dismissals } from './dismissals';
import type { LibraryTitle } from './syncBodies';

export interface LibraryRow {
  imdbId: string;
  type: string;
  title: string;
  addedAt: string;
  updatedAt?: string;
  isInLibrary?: boolean;
  watchlist?: boolean;
  isFavorite?: boolean;
  favoritedAt?: string;
  watched?: boolean;
  watchedAt?: string;
  [field: string]: unknown;
}

const USER_FIELDS = ['userRating', 'notes', 'tags'];

const changeTime = (row: LibraryRow) => timeOf(row.updatedAt) ?? timeOf(row.addedAt) ?? 0;

/** Whether a title has anything to keep once it is no longer in the library. */
const holdsMore = (row: LibraryRow) =>
  row.isFavorite === true ||
  row.watched === true ||
  row.userRating != null ||
  (typeof row.notes === 'string' && row.notes.trim() !== '') ||
  (Array.isArray(row.tags) && row.tags.length > 0);

export type Library = ReturnType<typeof createLibrary>;

export function createLibrary(store: Store, clock: Clock, changes: Changes, dismissals: Dismissals) {
  const library = store.table<LibraryRow>('library');
  const hidden = store.table<true>('calendarHidden');
  /** Until when each device of a profile knows its library. */
  const readUntil = store.table<number>('libraryRead');

  function save(writer: Writer, profileId: string, rows: LibraryRow[]) {
    for (const row of rows) {
      library.set(profileId, row.imdbId, row);
      changes.record(writer, { profileId, resource: 'library', resourceId: row.imdbId });
    }
    const [first, ...more] = rows;
    if (first) changes.tell(writer, { resource: 'library', profileId, data: more.length ? null : first });
  }

  /**
   * A device takes a title it lacks for one that was removed long ago, unless the title was added after that device last
   * looked. A title that was added earlier but is new to devices only now therefore counts as added just after their last
   * look. Titles that arrive together keep their order.
   */
  function lateArrivals(profileId: string, rows: LibraryRow[], knownTo?: string | null): LibraryRow[] {
    let lastLook = 0;
    for (const [deviceId, at] of readUntil.of(profileId)) if (deviceId !== knownTo) lastLook = Math.max(lastLook, at);
    const addedAt = (row: LibraryRow) => timeOf(row.addedAt) ?? 0;
    const late = rows.filter((row) => addedAt(row) <= lastLook).sort((a, b) => addedAt(a) - addedAt(b));
    const times = new Map(late.map((row, index) => [row, isoTime(lastLook + 1 + index)]));
    return rows.map((row) => ({ ...row, addedAt: times.get(row) ?? row.addedAt }));
  }

  /** The row as it stands after a device sent its own; nothing when the account's is as new or newer. */
  function merge(sent: LibraryRow, kept: LibraryRow | undefined): LibraryRow | undefined {
    if (kept && changeTime(sent) <= changeTime(kept)) return undefined;
    const row: LibraryRow = { ...sent };
    if (kept) {
      row.addedAt = kept.addedAt;
      for (const field of USER_FIELDS) row[field] ??= kept[field];
    }
    const since = row.updatedAt ?? row.addedAt;
    row.favoritedAt = row.isFavorite ? (kept?.favoritedAt ?? since) : undefined;
    row.watchedAt = row.watched ? (kept?.watchedAt ?? since) : undefined;
    for (const field of Object.keys(row)) if (row[field] === undefined) delete row[field];
    return row;
  }

  const find = (profileId: string, imdbId: string) => {
    const row = library.get(profileId, imdbId);
    if (!row) throw refusal(404, 'itemNotInLibrary');
    return row;
  };

  return {
    list: (profileId: string) => [...library.of(profileId).values()],
    get: (profileId: string, imdbId: string) => library.get(profileId, imdbId) ?? null,

    /** A device's whole library, of which most stands already. The later edit of a title wins. */
    push(writer: Writer, profileId: string, titles: LibraryTitle[]) {
      const fresh: LibraryRow[] = [];
      const changed: LibraryRow[] = [];
      for (const title of titles) {
        const sent = timeOf(title.addedAt) === undefined ? { ...title, addedAt: isoTime(clock.now()) } : title;
        const kept = library.get(profileId, sent.imdbId);
        const deletedAt = changes.deletedAt(writer.accountId, profileId, 'library', sent.imdbId);
        if (deletedAt !== undefined && changeTime(sent) <= deletedAt) continue;
        const row = merge(sent, kept);
        if (!row || isDeepStrictEqual(row, kept)) continue;
        (kept ? changed : fresh).push(row);
      }
      save(writer, profileId, [...changed, ...lateArrivals(profileId, fresh, writer.deviceId)]);
    },

    /**
     * Takes a title out of the library, as someone did at a time that may lie back. It stays known while it is a favourite,
     * watched, rated, noted or tagged, and stays altogether when it was saved anew since.
     */
    remove(writer: Writer, profileId: string, imdbId: string, at = clock.now()) {
      const row = library.get(profileId, imdbId);
      dismissals.dismiss(writer, profileId, imdbId, at);
      if (row && (timeOf(row.savedAt) ?? 0) > at) {
        // The device that removed it lacks it, and has to learn that it is back.
        save(writer, profileId, lateArrivals(profileId, [row]));
        return;
      }
      const deletedAt = changes.deletedAt(writer.accountId, profileId, 'library', imdbId) ?? 0;
      const changedAt = Math.max(deletionTime(clock, at), deletedAt, row ? changeTime(row) : 0);
      if (row && holdsMore(row)) {
        const { savedAt: _savedAt, watchlistedAt: _watchlistedAt, ...rest } = row;
        const left = { ...rest, isInLibrary: false, watchlist: false, updatedAt: isoTime(changedAt) };
        // The device that removed it may not have known of the other marks, and lacks it altogether.
        save(writer, profileId, lateArrivals(profileId, [left]));
        return;
      }
      library.delete(profileId, imdbId);
      // Also for a title that is not here yet: a device that was away may still send one from before.
      changes.record(writer, { profileId, resource: 'library', resourceId: imdbId, deleted: true, changedAt });
      if (!row) throw refusal(404, 'itemNotInLibrary');
      changes.tell(writer, { resource: 'library:delete', profileId, data: { id: imdbId, deleted: true } });
    },

    setWatchlist(writer: Writer, profileId: string, imdbId: string, watchlist: boolean, at = clock.now()) {
      const row = find(profileId, imdbId);
      const updatedAt = isoTime(Math.max(changeTime(row), at));
      save(writer, profileId, [
        { ...row, watchlist, watchlistedAt: watchlist ? (row.watchlistedAt ?? updatedAt) : null, updatedAt },
      ]);
    },

    setWatched(writer: Writer, profileId: string, imdbId: string, watched: boolean, at = clock.now()) {
      const row = library.get(profileId, imdbId);
      if (!row || (row.watched ?? false) === watched) return;
      const updatedAt = isoTime(Math.max(changeTime(row), at));
      const { watchedAt: _watchedAt, ...rest } = row;
      save(writer, profileId, [{ ...rest, watched, updatedAt, ...(watched && { watchedAt: updatedAt }) }]);
    },

    /** To be called with every answer from which a device brings its library up to date, and the time it carries. */
    wasRead(profileId: string, deviceId: string | null, at: number) {
      if (deviceId && at > (readUntil.get(profileId, deviceId) ?? 0)) readUntil.set(profileId, deviceId, at);
    },

    calendarHidden: (profileId: string) => [...hidden.of(profileId).keys()],
    setCalendarHidden(profileId: string, imdbIds: string[]) {
      for (const imdbId of [...hidden.of(profileId).keys()]) hidden.delete(profileId, imdbId);
      for (const imdbId of imdbIds) hidden.set(profileId, imdbId, true);
    },
  };
}
