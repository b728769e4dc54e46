import { isDeepStrictEqual } from 'node:util';
import { type Clock, deletionTime, isoTime, timeOf } from '../clock';
import { refusal } from '../http/refusal';
import type { Store } from '../store/store';
import type { Changes, Writer } from './changes';
import { createDeletions } from './deletions';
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
  const removals = createDeletions(store, clock, 'libraryRemovals');

  function save(writer: Writer, profileId: string, rows: LibraryRow[]) {
    for (const row of rows) {
      library.set(profileId, row.imdbId, row);
      changes.record(writer, { profileId, resource: 'library', resourceId: row.imdbId });
    }
    const [first, ...more] = rows;
    if (first) changes.tell(writer, { resource: 'library', profileId, data: more.length ? null : first });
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
      const changed: LibraryRow[] = [];
      for (const title of titles) {
        const sent = timeOf(title.addedAt) === undefined ? { ...title, addedAt: isoTime(clock.now()) } : title;
        const kept = library.get(profileId, sent.imdbId);
        const toldAt = changes.deletedAt(writer.accountId, profileId, 'library', sent.imdbId) ?? 0;
        // A deletion is told as later than a row that was dated ahead. That must not keep away what is dated rightly.
        const isByRightClock = changeTime(sent) <= clock.now() && toldAt > clock.now();
        const deletedAt = Math.max(isByRightClock ? 0 : toldAt, removals.timeOf(writer, profileId, sent.imdbId));
        if (!kept && changeTime(sent) <= deletedAt) {
          // The device may have heard of the deletion before it made this row, by a clock that is behind.
          const deletion = { resourceId: sent.imdbId, deleted: true, changedAt: deletedAt };
          changes.record(writer, { profileId, resource: 'library', ...deletion });
          continue;
        }
        const row = merge(sent, kept);
        if (!row || isDeepStrictEqual(row, kept)) continue;
        changed.push(row);
      }
      save(writer, profileId, changed);
    },

    /**
     * Takes a title out of the library, as someone did at a time that may lie back. It stays known while it is a favourite,
     * watched, rated, noted or tagged, and stays altogether when it was saved anew since.
     */
    remove(writer: Writer, profileId: string, imdbId: string, at = clock.now()) {
      const row = library.get(profileId, imdbId);
      dismissals.dismiss(writer, profileId, imdbId, at);
      if (row && Math.min(timeOf(row.savedAt) ?? 0, changes.heardAt(writer, profileId, 'library', imdbId)) > at) {
        // The device that removed it lacks it, and has to learn that it is back.
        save(writer, profileId, [row]);
        return;
      }
      const deletedAt = changes.deletedAt(writer.accountId, profileId, 'library', imdbId) ?? 0;
      const changedAt = Math.max(deletionTime(clock, at), deletedAt, row ? changeTime(row) : 0);
      if (row && holdsMore(row)) {
        const { savedAt: _savedAt, watchlistedAt: _watchlistedAt, ...rest } = row;
        const updatedAt = isoTime(Math.max(changedAt, at));
        const left = { ...rest, isInLibrary: false, watchlist: false, updatedAt };
        save(writer, profileId, [left]);
        return;
      }
      library.delete(profileId, imdbId);
      removals.note(writer, profileId, imdbId, at);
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

    /** The row keeps its time, by which the device's own row, with all that was changed besides, is still the later one. */
    setWatched(writer: Writer, profileId: string, imdbId: string, watched: boolean, at = clock.now()) {
      const row = library.get(profileId, imdbId);
      if (!row || (row.watched ?? false) === watched || changeTime(row) > at) return;
      const { watchedAt: _watchedAt, ...rest } = row;
      save(writer, profileId, [{ ...rest, watched, ...(watched && { watchedAt: isoTime(at) }) }]);
    },

    calendarHidden: (profileId: string) => [...hidden.of(profileId).keys()],
    setCalendarHidden(profileId: string, imdbIds: string[]) {
      for (const imdbId of [...hidden.of(profileId).keys()]) hidden.delete(profileId, imdbId);
      for (const imdbId of imdbIds) hidden.set(profileId, imdbId, true);
    },
  };
}
