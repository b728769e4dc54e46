import { useMemo } from 'react';
import type { HistoryItem } from '../history/historyItem';
import { historyOfAllTitles } from '../history/historyLimit';
import { withMarkedFilms } from '../history/markedFilms';
import { useLibrary } from '../LibraryProvider';

/** The history, with each title's last row even if the size limit has cut it. For progress and last-watched times. */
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
