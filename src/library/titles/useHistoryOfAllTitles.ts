import { useMemo } from 'react';
import type { HistoryItem } from '../history/historyItem';
import { historyOfAllTitles } from '../history/historyLimit';
import { withMarkedFilms } from '../history/markedFilms';
import { useLibrary } from '../LibraryProvider';

/** The history with the last row of every title, even if it was cut. For a title's progress and last-watched time. */
export function useHistoryOfAllTitles(): readonly HistoryItem[] {
  const history = useLibrary((state) => state.history);
  const watchedIndex = useLibrary((state) => state.watchedIndex);
  const lastSeen = useLibrary((state) => state.lastSeen);
  const library = useLibrary((state) => state.library);
  // Memoized, since a new list recomputes the rows of a whole library.
  return useMemo(
    () => withMarkedFilms(historyOfAllTitles({ history, watchedIndex, lastSeen }), library),
    [history, watchedIndex, lastSeen, library],
  );
}
