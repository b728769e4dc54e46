import { timeOf } from '#/core/values/times';
import { settledBy } from '../failureStatus';
import type { EditedTitle } from '../items/libraryMarks';

/** A title taken out of the library that the account does not know about yet. */
export interface LibraryDelete {
  imdbId: string;
  /** ISO: when it was taken out. */
  at: string;
  /** Queued by an earlier version: the title with marks that were taken back. For them the account would keep it. */
  unsent?: EditedTitle;
}

type Deletes = readonly LibraryDelete[];

export const queuePendingDelete = (deletes: Deletes, entry: LibraryDelete): Deletes => [
  ...deletes.filter(({ imdbId }) => imdbId !== entry.imdbId),
  entry,
];

/** The title may have gone again meanwhile. */
export const settlePendingDelete = (deletes: Deletes, { imdbId, at }: LibraryDelete): Deletes =>
  deletes.filter((entry) => entry.imdbId !== imdbId || entry.at !== at);

/** The account may not have had the title at all. */
export const isLibraryDeleteSettled = settledBy(404);

export const parseLibraryDeletes = (value: unknown): Deletes =>
  Array.isArray(value)
    ? value.filter((entry) => typeof entry?.imdbId === 'string' && entry.imdbId && timeOf(entry.at) !== undefined)
    : [];
