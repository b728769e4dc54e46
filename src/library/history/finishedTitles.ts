import type { LibraryItem } from '../items/libraryItem';
import type { HistoryItem } from './historyItem';
import { finishedMoviesFromIndex, type WatchedIndex } from './watchedIndexRules';
import { isWatchedRow } from './watchedRule';

interface TitleProgress {
  type?: string;
  watched?: boolean;
  progress?: number;
  progressSeconds?: number;
  durationSeconds?: number;
}

/** A series is finished only if it is marked as watched: a watched episode says nothing about the rest. */
function isTitleFinished({ type, watched, progress, progressSeconds, durationSeconds }: TitleProgress): boolean {
  return watched === true || (type === 'movie' && isWatchedRow({ progress, progressSeconds, durationSeconds }));
}

export function finishedTitleIds(
  library: readonly LibraryItem[],
  history: readonly HistoryItem[] = [],
  index: WatchedIndex = [],
): Set<string> {
  const films = history.filter((row) => row.season == null && row.episode == null && isTitleFinished(row));
  return new Set([
    ...finishedMoviesFromIndex(index),
    ...library.filter(({ watched }) => watched === true).map(({ imdbId }) => imdbId),
    ...films.map(({ imdbId }) => imdbId),
  ]);
}
