import { createStore } from 'zustand/vanilla';
import type { LibraryState } from '#/library/store/libraryStore';
import type { KinzoLibrary } from './useKinzoLibraryRows';

type Source = Pick<LibraryState, 'library' | 'history' | 'watchedIndex' | 'cwDismissals'>;

interface CachedRows {
  source: Source;
  library: KinzoLibrary;
}

/**
 * The rows of the Library tab, which the "View all" screen shows without computing them again. The tab doesn't update
 * them while it is hidden. `isCacheCurrent` tells whether they are still up to date.
 */
export const libraryRowsCache = createStore<{ latest: CachedRows | null }>(() => ({ latest: null }));

const isSame = (a: Source, b: Source): boolean =>
  a.library === b.library &&
  a.history === b.history &&
  a.watchedIndex === b.watchedIndex &&
  a.cwDismissals === b.cwDismissals;

export const isCacheCurrent = (current: Source): boolean => {
  const { latest } = libraryRowsCache.getState();
  return latest !== null && isSame(latest.source, current);
};

/** Ignores rows that a hidden screen computed from an outdated library. */
export function cacheLibraryRows(library: KinzoLibrary, source: Source, current: Source): void {
  if (isSame(source, current) && libraryRowsCache.getState().latest?.library !== library)
    libraryRowsCache.setState({ latest: { source, library } });
}
