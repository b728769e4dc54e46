import { isDeepStrictEqual } from 'node:util';
import { LIBRARY_MARKS, type LibraryMark, withMarksChanged, withMarksOf } from '../../src/library/items/libraryMarks';
import { type Clock, isoTime, parseTime } from '../clock';
import { httpError } from '../http/httpError';
import type { Store } from '../store/store';
import type { ChangeOrigin, Changes } from './changes';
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

/** When each mark was changed, in epoch milliseconds. */
type MarkTimes = Partial<Record<LibraryMark, number>>;

const everyMark = (at: number): MarkTimes => Object.fromEntries(LIBRARY_MARKS.map((mark) => [mark, at]));
const marksOf = (times: MarkTimes) => Object.keys(times) as LibraryMark[];
const USER_FIELDS = ['userRating', 'notes', 'tags'];

const changeTime = (row: LibraryRow) => parseTime(row.updatedAt) ?? parseTime(row.addedAt) ?? 0;

const isEmpty = (row: LibraryRow) =>
  row.isInLibrary === false &&
  !row.watchlist &&
  !row.isFavorite &&
  !row.watched &&
  row.userRating == null &&
  !(typeof row.notes === 'string' && row.notes.trim() !== '') &&
  !(Array.isArray(row.tags) && row.tags.length > 0);

const withoutMarks = (row: LibraryRow): LibraryRow => ({
  ...withMarksOf(row, { isInLibrary: false }, LIBRARY_MARKS),
  updatedAt: isoTime(0),
});

function withoutUndefined(row: LibraryRow): LibraryRow {
  return Object.fromEntries(Object.entries(row).filter(([, value]) => value !== undefined)) as LibraryRow;
}

/** Merges the sent row into the stored one. `favoritedAt` and `watchedAt` stay the same while their mark is set. */
function replace(sent: LibraryRow, kept: LibraryRow | undefined): LibraryRow {
  const row: LibraryRow = { ...sent };
  if (kept) {
    row.addedAt = kept.addedAt;
    for (const field of USER_FIELDS) row[field] ??= kept[field];
  }
  const since = row.updatedAt ?? row.addedAt;
  row.favoritedAt = row.isFavorite ? (kept?.favoritedAt ?? since) : undefined;
  row.watchedAt = row.watched ? (kept?.watchedAt ?? sent.watchedAt ?? since) : undefined;
  return withoutUndefined(row);
}

export type Library = ReturnType<typeof createLibrary>;

/**
 * Each profile's titles. A title has four marks: `isInLibrary`, `watchlist`, `isFavorite` and `watched`. For each mark,
 * the latest change wins, and its time is kept even after the title's row is deleted. Removing a title unsets the first
 * two marks, and deletes the row if it has no other mark, rating, notes or tags.
 *
 * Devices date a change later than all changes of the title that they know. Older apps date only the title as a whole,
 * or nothing: see `wholeTitleAt` and `timeAfterKnownChanges`.
 */
export function createLibrary(store: Store, clock: Clock, changes: Changes, dismissals: Dismissals) {
  const library = store.table<LibraryRow>('library');
  const markTimes = store.table<MarkTimes>('libraryMarks');

  function save(origin: ChangeOrigin, profileId: string, rows: LibraryRow[]) {
    for (const row of rows) {
      library.set(profileId, row.imdbId, row);
      changes.record(origin, { profileId, resource: 'library', resourceId: row.imdbId });
    }
    if (rows.length > 0) changes.emit(origin, { resource: 'library', profileId, data: null });
  }

  /** When each mark last changed. In data of earlier versions: when the title's row was changed or removed. */
  function timesOf({ accountId }: ChangeOrigin, profileId: string, imdbId: string): MarkTimes {
    const times = markTimes.get(profileId, imdbId);
    const row = library.get(profileId, imdbId);
    if (row) return times ?? everyMark(changeTime(row));
    if (times && times.isInLibrary !== 0) return times;
    const removedAt = changes.changedAt(accountId, profileId, 'library', imdbId);
    return removedAt ? { ...times, isInLibrary: removedAt, watchlist: removedAt } : {};
  }

  /** Stores and returns the times that are later than those known for the same marks. */
  function takeLater(origin: ChangeOrigin, profileId: string, imdbId: string, changed: MarkTimes): MarkTimes {
    const kept = timesOf(origin, profileId, imdbId);
    const later = marksOf(changed).filter((mark) => (changed[mark] ?? 0) > (kept[mark] ?? 0));
    const taken = Object.fromEntries(later.map((mark) => [mark, changed[mark]]));
    markTimes.set(profileId, imdbId, { ...kept, ...taken });
    return taken;
  }

  const recordDeleted = (origin: ChangeOrigin, profileId: string, imdbId: string) =>
    changes.record(origin, { profileId, resource: 'library', resourceId: imdbId, deleted: true });

  /** `madeAt`, or just after the title's latest known change if that is dated later, by a clock that is ahead. */
  const timeAfterKnownChanges = (origin: ChangeOrigin, profileId: string, imdbId: string, madeAt = clock.now()) =>
    Math.max(madeAt, ...Object.values(timesOf(origin, profileId, imdbId)).map((at) => at + 1));

  /**
   * When an older version of the app changed a title. Such versions date the whole title, not each mark. If the change
   * was made after another device's last change had arrived, it wins: its date is set later than those of all marks.
   */
  function wholeTitleAt(origin: ChangeOrigin, profileId: string, sent: LibraryRow): number {
    const at = changeTime(sent);
    const receivedAt = changes.receivedAt(origin, profileId, 'library', sent.imdbId);
    return receivedAt < at && at <= clock.now() ? timeAfterKnownChanges(origin, profileId, sent.imdbId, at) : at;
  }

  return {
    list: (profileId: string) => [...library.of(profileId).values()],
    get: (profileId: string, imdbId: string) => library.get(profileId, imdbId) ?? null,

    /** Saves titles from a device. Without `changed`, all marks of a title count as changed. */
    push(origin: ChangeOrigin, profileId: string, titles: LibraryTitle[]) {
      const rows: LibraryRow[] = [];
      for (const { changed, ...title } of titles) {
        const sent: LibraryRow = {
          ...title,
          ...(parseTime(title.addedAt) === undefined && { addedAt: isoTime(clock.now()) }),
        };
        const { imdbId } = sent;
        const kept = library.get(profileId, imdbId);
        const isKnown = Object.keys(timesOf(origin, profileId, imdbId)).length > 0;
        const changeTimes = changed
          ? Object.fromEntries(LIBRARY_MARKS.map((mark) => [mark, parseTime(changed[mark]) ?? 0]))
          : everyMark(wholeTitleAt(origin, profileId, sent));
        const marks = marksOf(takeLater(origin, profileId, imdbId, changeTimes));
        const before = kept ?? (isKnown ? withoutMarks(sent) : sent);
        const row = replace(withMarksChanged(sent, marks, before, changeTime), kept);
        // The title was removed, but the device may still have it, so the deletion is recorded again.
        if (!kept && isKnown && isEmpty(row)) recordDeleted(origin, profileId, imdbId);
        else if (marks.length > 0 || !isDeepStrictEqual(row, kept)) rows.push(row);
      }
      save(origin, profileId, rows);
    },

    /** Removes a title from the library, unless it was saved again after `madeAt`, which defaults to now. */
    remove(origin: ChangeOrigin, profileId: string, imdbId: string, madeAt?: number) {
      const at = madeAt ?? timeAfterKnownChanges(origin, profileId, imdbId);
      const row = library.get(profileId, imdbId);
      const marks = marksOf(takeLater(origin, profileId, imdbId, { isInLibrary: at, watchlist: at }));
      dismissals.dismiss(origin, profileId, imdbId, madeAt, true);
      const left = row && withoutUndefined(withMarksOf(row, { isInLibrary: false, watchlist: false }, marks));
      if (left && !isEmpty(left)) {
        // Saved as a change, so that a device that has deleted the title locally fetches it again.
        save(origin, profileId, [{ ...left, updatedAt: isoTime(Math.max(changeTime(row), at)) }]);
        return;
      }
      library.delete(profileId, imdbId);
      recordDeleted(origin, profileId, imdbId);
      if (!row) throw httpError(404, 'itemNotInLibrary');
      changes.emit(origin, { resource: 'library:delete', profileId, data: { id: imdbId, deleted: true } });
    },

    setMark(
      origin: ChangeOrigin,
      profileId: string,
      imdbId: string,
      mark: 'watchlist' | 'watched',
      value: boolean,
      madeAt?: number,
    ) {
      const at = madeAt ?? timeAfterKnownChanges(origin, profileId, imdbId);
      const row = library.get(profileId, imdbId);
      const isLater = takeLater(origin, profileId, imdbId, { [mark]: at })[mark] !== undefined;
      if (!row) recordDeleted(origin, profileId, imdbId);
      if (!row || !isLater) return;
      const since = value ? isoTime(at) : undefined;
      const change = { [mark]: value, watchedAt: since, watchlistedAt: since };
      const marked = (row[mark] ?? false) === value ? row : withMarksOf(row, change, [mark]);
      save(origin, profileId, [withoutUndefined({ ...marked, updatedAt: isoTime(Math.max(changeTime(row), at)) })]);
    },
  };
}
