import type { LibraryItem } from './libraryItem';

const ENDED_STATUSES = ['ended', 'canceled', 'cancelled'];

/** Whether the row has marks or notes to keep after the title leaves the library. */
function hasStateBeyondLibraryMembership(row: LibraryItem): boolean {
  return (
    row.isFavorite === true ||
    row.watchlist === true ||
    row.watched === true ||
    row.userRating != null ||
    (typeof row.notes === 'string' && row.notes.trim() !== '') ||
    (Array.isArray(row.tags) && row.tags.length > 0)
  );
}

interface LibraryRemoval {
  library: readonly LibraryItem[];
  physicallyDeleted: boolean;
}

/** Removes a title. Its row stays if it has other marks or notes, or if `isNeeded` is set. */
export function applyLibraryRemoval(library: readonly LibraryItem[], imdbId: string, isNeeded = false): LibraryRemoval {
  const row = library.find((item) => item.imdbId === imdbId);
  if (!row) return { library, physicallyDeleted: false };
  if (!isNeeded && !hasStateBeyondLibraryMembership(row)) {
    return { library: library.filter((item) => item !== row), physicallyDeleted: true };
  }
  const kept = { ...row, isInLibrary: false, savedAt: null };
  return { library: library.map((item) => (item === row ? kept : item)), physicallyDeleted: false };
}

export const hasSeriesEnded = (status: unknown): boolean =>
  typeof status === 'string' && ENDED_STATUSES.includes(status.trim().toLowerCase());

export const shouldAutoMarkSeriesWatched = (isSeriesFinale: boolean, status: unknown): boolean =>
  isSeriesFinale && hasSeriesEnded(status);
