import { settledBy } from '../failureStatus';
import type { LibraryItem } from '../items/libraryItem';
import { timeOf } from '../times';

/** A title taken out of the library that the account does not know about yet. */
export interface LibraryDelete {
  imdbId: string;
  /** ISO: when it was taken out. */
  at: string;
}

type Deletes = readonly LibraryDelete[];

export const cancelPendingDelete = (deletes: Deletes, imdbId: string): Deletes =>
  deletes.filter((entry) => entry.imdbId !== imdbId);

export const queuePendingDelete = (deletes: Deletes, entry: LibraryDelete): Deletes => [
  ...cancelPendingDelete(deletes, entry.imdbId),
  entry,
];

/** The title may have come back and gone again meanwhile: that is still to be told. */
export const settlePendingDelete = (deletes: Deletes, { imdbId, at }: LibraryDelete): Deletes =>
  deletes.filter((entry) => entry.imdbId !== imdbId || entry.at !== at);

/** Whether someone put the title back, on another device, after it was taken out here. */
export const isSavedAnew = ({ isInLibrary, savedAt, addedAt }: LibraryItem, { at }: LibraryDelete): boolean =>
  isInLibrary !== false && (timeOf(savedAt ?? addedAt) ?? 0) > (timeOf(at) ?? 0);

/** The account may not have had the title at all. */
export const isLibraryDeleteSettled = settledBy(404);

export const parseLibraryDeletes = (value: unknown): Deletes =>
  Array.isArray(value)
    ? value.filter((entry) => typeof entry?.imdbId === 'string' && entry.imdbId && timeOf(entry.at) !== undefined)
    : [];
