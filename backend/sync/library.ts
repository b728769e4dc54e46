import { isDeepStrictEqual } from 'node:util';
import { LIBRARY_MARKS, type LibraryMark, withMarksChanged, withMarksOf } from '../../src/library/items/libraryMarks';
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

/** Epoch milliseconds. */
type MarkTimes = Partial<Record<LibraryMark, number>>;

const ENDS_WITH_REMOVAL: readonly LibraryMark[] = ['isInLibrary', 'watchlist'];
const everyMark = (at: number): MarkTimes => Object.fromEntries(LIBRARY_MARKS.map((mark) => [mark, at]));
const USER_FIELDS = ['userRating', 'notes', 'tags'];

const changeTime = (row: LibraryRow) => timeOf(row.updatedAt) ?? timeOf(row.addedAt) ?? 0;

/** Whether a title has anything to keep once it is no longer in the library. */
const holdsMore = (row: LibraryRow) =>
  row.isFavorite === true ||
  row.watched === true ||
  row.userRating != null ||
  (typeof row.notes === 'string' && row.notes.trim() !== '') ||
  (Array.isArray(row.tags) && row.tags.length > 0);

/** What was left of a title when it was removed altogether. */
const withoutMarks = (row: LibraryRow): LibraryRow => ({
  ...withMarksOf(row, { isInLibrary: false }, LIBRARY_MARKS),
  updatedAt: isoTime(0),
});

export type Library = ReturnType<typeof createLibrary>;

export function createLibrary(store: Store, clock: Clock, changes: Changes, dismissals: Dismissals) {
  const library = store.table<LibraryRow>('library');
  const markTimes = store.table<MarkTimes>('libraryMarks');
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

  const timesOf = (profileId: string, imdbId: string): MarkTimes => markTimes.get(profileId, imdbId) ?? {};
  const noteTimes = (profileId: string, imdbId: string, changed: MarkTimes) =>
    markTimes.set(profileId, imdbId, { ...timesOf(profileId, imdbId), ...changed });

  /** Those of a device's changes that are later than what was done here to the same mark. */
  function newerMarks(
    profileId: string,
    imdbId: string,
    changed: LibraryTitle['changed'] = {},
    removedAt = 0,
  ): MarkTimes {
    const known = timesOf(profileId, imdbId);
    const knownAt = (mark: LibraryMark) => Math.max(known[mark] ?? 0, ENDS_WITH_REMOVAL.includes(mark) ? removedAt : 0);
    const sent = LIBRARY_MARKS.map((mark) => [mark, timeOf(changed[mark]) ?? 0] as const);
    return Object.fromEntries(sent.filter(([mark, at]) => at > knownAt(mark)));
  }

  /** When the title was last removed altogether, for the row that a device sends of it; 0 for never. */
  function removedAt(writer: Writer, profileId: string, sent: LibraryRow): number {
    const toldAt = changes.deletedAt(writer.accountId, profileId, 'library', sent.imdbId) ?? 0;
    // A deletion is told as later than a row that was dated ahead. That must not keep away what is dated rightly.
    const isByRightClock = changeTime(sent) <= clock.now() && toldAt > clock.now();
    return Math.max(isByRightClock ? 0 : toldAt, removals.timeOf(writer, profileId, sent.imdbId));
  }

  /** The sent row in place of the one that is kept. Only the account writes when a mark was set. */
  function replace(sent: LibraryRow, kept: LibraryRow | undefined): LibraryRow {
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

  /** The row with those marks as a device sent them, and the rest as it was said last. */
  const merge = (sent: LibraryRow, marks: MarkTimes, kept: LibraryRow | undefined): LibraryRow =>
    replace(kept ? withMarksChanged(sent, Object.keys(marks) as LibraryMark[], kept, changeTime) : sent, kept);

  const find = (profileId: string, imdbId: string) => {
    const row = library.get(profileId, imdbId);
    if (!row) throw refusal(404, 'itemNotInLibrary');
    return row;
  };

  return {
    list: (profileId: string) => [...library.of(profileId).values()],
    get: (profileId: string, imdbId: string) => library.get(profileId, imdbId) ?? null,

    /**
     * Titles as a device has them. Of each mark the later change stands; a device that does not say which ones it changed
     * has changed them all.
     */
    push(writer: Writer, profileId: string, titles: LibraryTitle[]) {
      const rows: LibraryRow[] = [];
      for (const { changed, ...title } of titles) {
        const sent: LibraryRow = {
          ...title,
          ...(timeOf(title.addedAt) === undefined && { addedAt: isoTime(clock.now()) }),
        };
        const { imdbId } = sent;
        const kept = library.get(profileId, imdbId);
        const goneAt = removedAt(writer, profileId, sent);
        const isLater = changeTime(sent) > (kept ? changeTime(kept) : goneAt);
        const marks = changed
          ? // A deletion may be told as later than it was, for what was done to the title's other marks before.
            newerMarks(profileId, imdbId, changed, removals.timeOf(writer, profileId, imdbId))
          : isLater
            ? everyMark(changeTime(sent))
            : {};
        const isMarked = Object.keys(marks).length > 0;
        if (isMarked) noteTimes(profileId, imdbId, marks);
        const row = merge(sent, marks, kept ?? (goneAt > 0 ? withoutMarks(sent) : undefined));
        if (!kept && goneAt > 0 && row.isInLibrary === false && !holdsMore(row)) {
          // The device may have heard of the deletion before it made this row, by a clock that is behind.
          const deletion = { resourceId: imdbId, deleted: true, changedAt: goneAt };
          changes.record(writer, { profileId, resource: 'library', ...deletion });
        } else if (isMarked || ((!kept || isLater) && !isDeepStrictEqual(row, kept))) {
          // What was said once more counts as later than a removal that is still on its way.
          rows.push(row);
        }
      }
      save(writer, profileId, rows);
    },

    /**
     * Takes a title out of the library, as someone did at a time that may lie back. It stays known while it is a favourite,
     * watched, rated, noted or tagged, and stays altogether when it was saved anew since.
     */
    remove(writer: Writer, profileId: string, imdbId: string, at = clock.now()) {
      const row = library.get(profileId, imdbId);
      dismissals.dismiss(writer, profileId, imdbId, at);
      const savedAt = row?.isInLibrary === false ? 0 : (timesOf(profileId, imdbId).isInLibrary ?? timeOf(row?.savedAt));
      if (row && Math.min(savedAt ?? 0, changes.heardAt(writer, profileId, 'library', imdbId)) > at) {
        // The device that removed it lacks it, and has to learn that it is back.
        save(writer, profileId, [row]);
        return;
      }
      const deletedAt = changes.deletedAt(writer.accountId, profileId, 'library', imdbId) ?? 0;
      const changedAt = Math.max(deletionTime(clock, at), deletedAt, row ? changeTime(row) : 0);
      if (row && holdsMore(row)) {
        const { savedAt: _savedAt, watchlistedAt: _watchlistedAt, ...rest } = row;
        const updatedAt = isoTime(Math.max(changedAt, at));
        noteTimes(profileId, imdbId, { isInLibrary: at, watchlist: at });
        save(writer, profileId, [{ ...rest, isInLibrary: false, watchlist: false, updatedAt }]);
        return;
      }
      library.delete(profileId, imdbId);
      noteTimes(profileId, imdbId, { isInLibrary: 0, watchlist: 0 });
      removals.note(writer, profileId, imdbId, at);
      // Also for a title that is not here yet: a device that was away may still send one from before.
      changes.record(writer, { profileId, resource: 'library', resourceId: imdbId, deleted: true, changedAt });
      if (!row) throw refusal(404, 'itemNotInLibrary');
      changes.tell(writer, { resource: 'library:delete', profileId, data: { id: imdbId, deleted: true } });
    },

    setWatchlist(writer: Writer, profileId: string, imdbId: string, watchlist: boolean, at = clock.now()) {
      const row = find(profileId, imdbId);
      const updatedAt = isoTime(Math.max(changeTime(row), at));
      noteTimes(profileId, imdbId, { watchlist: at });
      save(writer, profileId, [
        { ...row, watchlist, watchlistedAt: watchlist ? (row.watchlistedAt ?? updatedAt) : null, updatedAt },
      ]);
    },

    /** The row keeps its time, by which the device's own row, with all that was changed besides, is still the later one. */
    setWatched(writer: Writer, profileId: string, imdbId: string, watched: boolean, at = clock.now()) {
      const row = library.get(profileId, imdbId);
      if (!row || (timesOf(profileId, imdbId).watched ?? 0) > at) return;
      noteTimes(profileId, imdbId, { watched: at });
      if ((row.watched ?? false) === watched) return;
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
