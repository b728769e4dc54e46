import type { LibraryItem } from './libraryItem';

/** What people say of a title, each with the time that goes with it. Two devices may change one of them each. */
const FIELDS = {
  isInLibrary: ['isInLibrary', 'savedAt'],
  watchlist: ['watchlist', 'watchlistedAt'],
  isFavorite: ['isFavorite', 'favoritedAt'],
  watched: ['watched', 'watchedAt', 'seriesMark'],
} as const satisfies Record<string, readonly (keyof LibraryItem)[]>;

export type LibraryMark = keyof typeof FIELDS;
export const LIBRARY_MARKS = Object.keys(FIELDS) as LibraryMark[];

/** When each of them was changed, as ISO times. */
export type ChangedMarks = Readonly<Partial<Record<LibraryMark, string>>>;

/** A title as it is sent. */
export type EditedTitle = LibraryItem & { changed?: ChangedMarks | undefined };

/** Some accounts keep whole seconds. */
const STEP_MS = 1000;

/** The row with these marks as they are in the other one. */
export function withMarksOf<Row extends object>(row: Row, other: object, marks: readonly LibraryMark[]): Row {
  const fields = marks.flatMap((mark) => FIELDS[mark]);
  return { ...row, ...Object.fromEntries(fields.map((field) => [field, (other as LibraryItem)[field]])) };
}

/**
 * Joins two versions of a title: the named marks as `row` has them, the others as `other` does, and all else, such as
 * the name, from whichever was changed last. The result is dated no earlier than either.
 */
export function withMarksChanged<Row extends object>(
  row: Row,
  marks: readonly LibraryMark[],
  other: Row,
  timeOf: (row: Row) => number,
): Row {
  const at = timeOf(other);
  const last = timeOf(row) >= at ? row : { ...other, updatedAt: new Date(at + STEP_MS).toISOString() };
  return withMarksOf(withMarksOf(last, other, LIBRARY_MARKS), row, marks);
}
