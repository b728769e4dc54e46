import { settledBy } from '../failureStatus';

/** Titles taken out of the library that the account does not know about yet, each once. */
export type PendingLibraryDeletes = readonly string[];

export const queuePendingDelete = (ids: PendingLibraryDeletes, id: string): PendingLibraryDeletes =>
  ids.includes(id) ? ids : [...ids, id];

export const cancelPendingDelete = (ids: PendingLibraryDeletes, id: string): PendingLibraryDeletes =>
  ids.filter((other) => other !== id);

/** The account may not have had the title at all. */
export const isLibraryDeleteSettled = settledBy(404);
