import { isDeepStrictEqual } from 'node:util';
import { LIBRARY_MARKS, type LibraryMark, withMarksChanged, withMarksOf } from '../../src/library/items/libraryMarks';
import { type Clock, isoTime, timeOf } from '../clock';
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

/** Epoch milliseconds. */
type MarkTimes = Partial<Record<LibraryMark, number>>;

const everyMark = (at: number): MarkTimes => Object.fromEntries(LIBRARY_MARKS.map((mark) => [mark, at]));
const marksOf = (times: MarkTimes) => Object.keys(times) as LibraryMark[];
const USER_FIELDS = ['userRating', 'notes', 'tags'];

const changeTime = (row: LibraryRow) => timeOf(row.updatedAt) ?? timeOf(row.addedAt) ?? 0;

const isEmpty = (row: LibraryRow) =>
  row.isInLibrary === false &&
  !row.watchlist &&
  !row.isFavorite &&
  !row.watched &&
  row.userRating == null &&
  !(typeof row.notes === 'string' && row.notes.trim() !== '') &&
  !(Array.isArray(row.tags) && row.tags.length > 0);

/** A title of which nothing has been said. */
const withoutMarks = (row: LibraryRow): LibraryRow => ({
  ...withMarksOf(row, { isInLibrary: false }, LIBRARY_MARKS),
  updatedAt: isoTime(0),
});

function withoutUndefined(row: LibraryRow): LibraryRow {
  return Object.fromEntries(Object.entries(row).filter(([, value]) => value !== undefined)) as LibraryRow;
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
  row.watchedAt = row.watched ? (kept?.watchedAt ?? sent.watchedAt ?? since) : undefined;
  return withoutUndefined(row);
}

export type Library = ReturnType<typeof createLibrary>;

/**
 * The titles of each profile. Of each mark of a title the later change stands, whatever else was changed and whether the
 * title still has a row: the times outlive it. To remove a title is to take back two of its marks, and its row goes when
 * nothing else is left of it.
 *
 * Devices date a change after all that they know of the title. What comes without such a date, as from older apps, is the
 * last word when it was said after the account last heard of the title.
 */
export function createLibrary(store: Store, clock: Clock, changes: Changes, dismissals: Dismissals) {
  const library = store.table<LibraryRow>('library');
  const markTimes = store.table<MarkTimes>('libraryMarks');

  function save(writer: Writer, profileId: string, rows: LibraryRow[]) {
    for (const row of rows) {
      library.set(profileId, row.imdbId, row);
      changes.record(writer, { profileId, resource: 'library', resourceId: row.imdbId });
    }
    const [first, ...more] = rows;
    if (first) changes.tell(writer, { resource: 'library', profileId, data: more.length ? null : first });
  }

  /** When each mark was changed last. Earlier versions kept less: the time of the row, or that of its removal. */
  function timesOf({ accountId }: Writer, profileId: string, imdbId: string): MarkTimes {
    const times = markTimes.get(profileId, imdbId);
    const row = library.get(profileId, imdbId);
    if (row) return times ?? everyMark(changeTime(row));
    if (times && times.isInLibrary !== 0) return times;
    const removedAt = changes.changedAt(accountId, profileId, 'library', imdbId);
    return removedAt ? { ...times, isInLibrary: removedAt, watchlist: removedAt } : {};
  }

  /** Keeps the times of those changes that are later than what is known of the same mark, and answers them. */
  function takeLater(writer: Writer, profileId: string, imdbId: string, changed: MarkTimes): MarkTimes {
    const kept = timesOf(writer, profileId, imdbId);
    const later = marksOf(changed).filter((mark) => (changed[mark] ?? 0) > (kept[mark] ?? 0));
    const taken = Object.fromEntries(later.map((mark) => [mark, changed[mark]]));
    markTimes.set(profileId, imdbId, { ...kept, ...taken });
    return taken;
  }

  const emitDeleted = (writer: Writer, profileId: string, imdbId: string) =>
    changes.record(writer, { profileId, resource: 'library', resourceId: imdbId, deleted: true });

  /** The time of a change that is the last word on the title, whatever dates it has from clocks that are ahead. */
  const lastWordAt = (writer: Writer, profileId: string, imdbId: string, madeAt = clock.now()) =>
    Math.max(madeAt, ...Object.values(timesOf(writer, profileId, imdbId)).map((at) => at + 1));

  /**
   * When all marks of a title were set that came from an older app, which dates the title alone. If it was changed
   * there after the account last heard of it, that is later than every mark, also than one from a clock that is ahead.
   */
  function wholeTitleAt(writer: Writer, profileId: string, sent: LibraryRow): number {
    const at = changeTime(sent);
    const receivedAt = changes.receivedAt(writer, profileId, 'library', sent.imdbId);
    return receivedAt < at && at <= clock.now() ? lastWordAt(writer, profileId, sent.imdbId, at) : at;
  }

  return {
    list: (profileId: string) => [...library.of(profileId).values()],
    get: (profileId: string, imdbId: string) => library.get(profileId, imdbId) ?? null,

    /** Titles as a device has them. One that does not say which marks it changed has changed them all. */
    push(writer: Writer, profileId: string, titles: LibraryTitle[]) {
      const rows: LibraryRow[] = [];
      for (const { changed, ...title } of titles) {
        const sent: LibraryRow = {
          ...title,
          ...(timeOf(title.addedAt) === undefined && { addedAt: isoTime(clock.now()) }),
        };
        const { imdbId } = sent;
        const kept = library.get(profileId, imdbId);
        const isKnown = Object.keys(timesOf(writer, profileId, imdbId)).length > 0;
        const said = changed
          ? Object.fromEntries(LIBRARY_MARKS.map((mark) => [mark, timeOf(changed[mark]) ?? 0]))
          : everyMark(wholeTitleAt(writer, profileId, sent));
        const marks = marksOf(takeLater(writer, profileId, imdbId, said));
        const before = kept ?? (isKnown ? withoutMarks(sent) : sent);
        const row = replace(withMarksChanged(sent, marks, before, changeTime), kept);
        // The device may have a title that was removed since.
        if (!kept && isKnown && isEmpty(row)) emitDeleted(writer, profileId, imdbId);
        else if (marks.length > 0 || !isDeepStrictEqual(row, kept)) rows.push(row);
      }
      save(writer, profileId, rows);
    },

    /** Takes a title out of the library, unless it was saved anew since. Without `madeAt` it is done now. */
    remove(writer: Writer, profileId: string, imdbId: string, madeAt?: number) {
      const at = madeAt ?? lastWordAt(writer, profileId, imdbId);
      const row = library.get(profileId, imdbId);
      const marks = marksOf(takeLater(writer, profileId, imdbId, { isInLibrary: at, watchlist: at }));
      dismissals.dismiss(writer, profileId, imdbId, madeAt, true);
      const left = row && withoutUndefined(withMarksOf(row, { isInLibrary: false, watchlist: false }, marks));
      if (left && !isEmpty(left)) {
        // The device that removed it may lack it, and has to learn that it is back.
        save(writer, profileId, [{ ...left, updatedAt: isoTime(Math.max(changeTime(row), at)) }]);
        return;
      }
      library.delete(profileId, imdbId);
      emitDeleted(writer, profileId, imdbId);
      if (!row) throw refusal(404, 'itemNotInLibrary');
      changes.tell(writer, { resource: 'library:delete', profileId, data: { id: imdbId, deleted: true } });
    },

    /** Without `madeAt` it is done now. */
    setMark(
      writer: Writer,
      profileId: string,
      imdbId: string,
      mark: 'watchlist' | 'watched',
      value: boolean,
      madeAt?: number,
    ) {
      const at = madeAt ?? lastWordAt(writer, profileId, imdbId);
      const row = library.get(profileId, imdbId);
      const isLater = takeLater(writer, profileId, imdbId, { [mark]: at })[mark] !== undefined;
      if (!row) emitDeleted(writer, profileId, imdbId);
      if (!row || !isLater) return;
      const since = value ? isoTime(at) : undefined;
      const change = { [mark]: value, watchedAt: since, watchlistedAt: since };
      const marked = (row[mark] ?? false) === value ? row : withMarksOf(row, change, [mark]);
      save(writer, profileId, [withoutUndefined({ ...marked, updatedAt: isoTime(Math.max(changeTime(row), at)) })]);
    },
  };
}
