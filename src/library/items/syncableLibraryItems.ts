import type { LibraryItem } from './libraryItem';

const LIBRARY_IMDB_ID_MAX = 20;

const isSyncableLibraryId = (id: unknown): boolean =>
  typeof id === 'string' && id.length >= 1 && id.length <= LIBRARY_IMDB_ID_MAX;

export const isSyncableLibraryType = (type: unknown): boolean => type === 'movie' || type === 'series';

/** The rows that the backend accepts. Others stay on the device. */
export const syncableLibraryItems = (items: readonly LibraryItem[]): LibraryItem[] =>
  items.filter(({ imdbId, type }) => isSyncableLibraryId(imdbId) && isSyncableLibraryType(type));
