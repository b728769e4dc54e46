import { timeOf } from '#/core/values/times';
import { settledBy } from '../failureStatus';
import type { LibraryItem } from '../items/libraryItem';
import { libraryRowTime } from '../items/libraryRowRules';

/** A title taken out of the library that the account does not know about yet. */
export interface LibraryDelete {
  imdbId: string;
  /** ISO: when it was taken out. */
  at: string;
  /** How often the account spoke of the title as if it were still there, and was not believed. */
  denials?: number;
}

type Deletes = readonly LibraryDelete[];

export const cancelPendingDelete = (deletes: Deletes, imdbId: string): Deletes =>
  deletes.filter((entry) => entry.imdbId !== imdbId);

export const queuePendingDelete = (deletes: Deletes, entry: LibraryDelete): Deletes => [
  ...cancelPendingDelete(deletes, entry.imdbId),
  entry,
];

/**
 * The title may have gone again meanwhile, or another device may have changed it just after the account heard that it was
 * gone. Then this is still to be told.
 */
export const settlePendingDelete = (deletes: Deletes, { imdbId, at, denials }: LibraryDelete): Deletes =>
  deletes.filter((entry) => entry.imdbId !== imdbId || entry.at !== at || entry.denials !== denials);

export const denyTitles = (deletes: Deletes, imdbIds: ReadonlySet<string>): Deletes =>
  deletes.map((entry) => (imdbIds.has(entry.imdbId) ? { ...entry, denials: (entry.denials ?? 0) + 1 } : entry));

/** Whether someone put the title back, on another device, after it was taken out here. */
export const isSavedAnew = ({ isInLibrary, savedAt, addedAt }: LibraryItem, { at }: LibraryDelete): boolean =>
  isInLibrary !== false && (timeOf(savedAt ?? addedAt) ?? 0) > (timeOf(at) ?? 0);

/** Whether the account's row is still as it was before the removal. */
export const isUnchangedSince = (row: LibraryItem, { at }: LibraryDelete): boolean =>
  row.isInLibrary !== false && libraryRowTime(row) <= (timeOf(at) ?? 0);

/** The account may not have had the title at all. */
export const isLibraryDeleteSettled = settledBy(404);

export const parseLibraryDeletes = (value: unknown): Deletes =>
  Array.isArray(value)
    ? value.filter((entry) => typeof entry?.imdbId === 'string' && entry.imdbId && timeOf(entry.at) !== undefined)
    : [];
