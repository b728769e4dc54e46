import { timeOf } from '#/core/values/times';
import type { LibraryItem } from '../items/libraryItem';
import type { HistoryItem } from './historyItem';
import { isWatchedRow } from './watchedRule';

/**
 * The history as it counts: a film that was marked as watched half-way was seen to its end then, unless it was played since.
 * Its place stays in the history itself, for whoever takes the mark back.
 */
export function withMarkedFilms(
  history: readonly HistoryItem[],
  library: readonly LibraryItem[],
): readonly HistoryItem[] {
  const marked = library.filter(({ type, watched }) => type === 'movie' && watched);
  const markedAt = new Map(marked.map((row) => [row.imdbId, row.watchedAt ?? row.updatedAt]));
  const isSeen = (row: HistoryItem) => {
    const at = timeOf(markedAt.get(row.imdbId));
    return row.season == null && !isWatchedRow(row) && at !== undefined && at >= (timeOf(row.watchedAt) ?? 0);
  };
  if (!history.some(isSeen)) return history;
  return history.map((row) => {
    if (!isSeen(row)) return row;
    const { progressSeconds: _, durationSeconds: __, ...rest } = row;
    return { ...rest, progress: 100, currentTime: row.duration, watchedAt: markedAt.get(row.imdbId) ?? row.watchedAt };
  });
}
