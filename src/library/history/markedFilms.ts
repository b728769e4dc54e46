import { timeOf } from '#/core/values/times';
import type { LibraryItem } from '../items/libraryItem';
import type { HistoryItem } from './historyItem';
import { isWatchedRow } from './watchedRule';

/**
 * The history as it counts: a film that was marked as watched half-way is seen to its end, unless it was played since. Its
 * place stays in the history itself, for whoever takes the mark back.
 */
export function withMarkedFilms(
  history: readonly HistoryItem[],
  library: readonly LibraryItem[],
): readonly HistoryItem[] {
  const marked = library.filter(({ type, watched }) => type === 'movie' && watched);
  const markedAt = new Map(marked.map((row) => [row.imdbId, timeOf(row.watchedAt ?? row.updatedAt) ?? 0]));
  const isSeen = (row: HistoryItem) =>
    row.season == null && !isWatchedRow(row) && (markedAt.get(row.imdbId) ?? 0) >= (timeOf(row.watchedAt) ?? 0);
  if (!history.some(isSeen)) return history;
  return history.map((row) => {
    if (!isSeen(row)) return row;
    const { progressSeconds: _, durationSeconds: __, ...rest } = row;
    return { ...rest, progress: 100, currentTime: row.duration };
  });
}
