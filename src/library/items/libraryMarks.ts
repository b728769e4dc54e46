import type { LibraryItem } from './libraryItem';

/**
 * The marks that a user can set on a title, with the fields that store them. Marks are synced separately, so that two
 * devices can change different ones.
 */
const FIELDS = {
  isInLibrary: ['isInLibrary', 'savedAt'],
  watchlist: ['watchlist', 'watchlistedAt'],
  isFavorite: ['isFavorite', 'favoritedAt'],
  watched: ['watched', 'watchedAt', 'seriesMark'],
} as const satisfies Record<string, readonly (keyof LibraryItem)[]>;

export type LibraryMark = keyof typeof FIELDS;
export const LIBRARY_MARKS = Object.keys(FIELDS) as LibraryMark[];

/** By mark, the ISO time of its change. */
export type ChangedMarks = Readonly<Partial<Record<LibraryMark, string>>>;

/** A title to send. Without `changed`, all marks count as edited. */
export type EditedTitle = LibraryItem & { changed?: ChangedMarks };

/** Dates have to differ by this much to keep their order on all backends, since some store whole seconds. */
export const EDIT_STEP_MS = 1000;

/** Copies the `marks` of `other` to `row`. */
export function withMarksOf<Row extends object>(row: Row, other: object, marks: readonly LibraryMark[]): Row {
  const fields = marks.flatMap((mark) => FIELDS[mark]);
  return { ...row, ...Object.fromEntries(fields.map((field) => [field, (other as LibraryItem)[field]])) };
}

/**
 * Merges two versions of a title: takes `marks` from `row`, the other marks from `other`, and all else, such as the
 * name, from the later version. The result is dated no earlier than either.
 */
export function withMarksChanged<Row extends object>(
  row: Row,
  marks: readonly LibraryMark[],
  other: Row,
  timeOf: (row: Row) => number,
): Row {
  const at = timeOf(other);
  const last = timeOf(row) >= at ? row : { ...other, updatedAt: new Date(at + EDIT_STEP_MS).toISOString() };
  return withMarksOf(withMarksOf(last, other, LIBRARY_MARKS), row, marks);
}
