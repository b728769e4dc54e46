import { useMemo } from 'react';
import type { HistoryItem } from '../history/historyItem';
import { historyOfAllTitles } from '../history/historyLimit';
import { withMarkedFilms } from '../history/markedFilms';
import { useLibrary } from '../LibraryProvider';

/** For whatever tells where the profile stands in a title, or when it was last watched. */
export function useHistoryOfAllTitles(): readonly HistoryItem[] {
  const history = useLibrary((state) => state.history);
  const watchedIndex = useLibrary((state) => state.watchedIndex);
  const lastSeen = useLibrary((state) => state.lastSeen);
  const library = useLibrary((state) => state.library);
  // The rows of a whole library are worked out anew for another list.
  return useMemo(
    () => withMarkedFilms(historyOfAllTitles({ history, watchedIndex, lastSeen }), library),
    [history, watchedIndex, lastSeen, library],
  );
}
