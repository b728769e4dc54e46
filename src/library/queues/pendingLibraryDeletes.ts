import { parseTime } from '#/core/values/times';
import { isFinalFailure } from '../failureStatus';
import type { EditedTitle } from '../items/libraryMarks';

export interface LibraryDelete {
  imdbId: string;
  /** ISO time of the removal. */
  at: string;
  /**
   * The title with its cleared marks, stored only by earlier versions of the app. Sent before the removal, since the
   * backend would otherwise keep the title because of those marks.
   */
  unsent?: EditedTitle;
}

type Deletes = readonly LibraryDelete[];

export const queuePendingDelete = (deletes: Deletes, entry: LibraryDelete): Deletes => [
  ...deletes.filter(({ imdbId }) => imdbId !== entry.imdbId),
  entry,
];

/**
 * Takes a sent or cancelled removal off the queue. One with another time stays, since the title was saved and removed
 * again meanwhile.
 */
export const settlePendingDelete = (deletes: Deletes, { imdbId, at }: LibraryDelete): Deletes =>
  deletes.filter((entry) => entry.imdbId !== imdbId || entry.at !== at);

/** 404: the backend doesn't have the title. */
export const isLibraryDeleteSettled = isFinalFailure(404);

export const parseLibraryDeletes = (value: unknown): Deletes =>
  Array.isArray(value)
    ? value.filter((entry) => typeof entry?.imdbId === 'string' && entry.imdbId && parseTime(entry.at) !== undefined)
    : [];
