import { parseTime } from '#/core/values/times';
import type { LibraryItem } from '../items/libraryItem';
import type { HistoryItem } from './historyItem';
import { isWatchedRow } from './watchedRule';

/** When a film was marked as watched; undefined for unmarked films and for series. */
export const filmMarkedAt = (title: LibraryItem | undefined): string | undefined =>
  title?.type === 'movie' && title.watched ? (title.watchedAt ?? title.updatedAt) : undefined;

/**
 * Treats a half-watched film as finished if it was marked as watched since. The stored row keeps the position, which
 * counts again once the mark is removed.
 */
export function withFilmMark(row: HistoryItem, title: LibraryItem | undefined): HistoryItem {
  const watchedAt = filmMarkedAt(title);
  const isSeen = watchedAt !== undefined && (parseTime(watchedAt) ?? 0) >= (parseTime(row.watchedAt) ?? 0);
  if (!isSeen || row.season != null || isWatchedRow(row)) return row;
  const { progressSeconds: _, durationSeconds: __, ...rest } = row;
  return { ...rest, progress: 100, currentTime: row.duration, watchedAt };
}

/** Returns the same list if no mark changes it. */
export function withMarkedFilms(
  history: readonly HistoryItem[],
  library: readonly LibraryItem[],
): readonly HistoryItem[] {
  const marked = new Map(library.filter(filmMarkedAt).map((title) => [title.imdbId, title]));
  const counted = history.map((row) => withFilmMark(row, marked.get(row.imdbId)));
  return counted.some((row, index) => row !== history[index]) ? counted : history;
}
