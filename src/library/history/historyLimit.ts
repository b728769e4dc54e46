import { newestFirst } from '#/core/values/times';
import type { HistoryItem } from './historyItem';
import { isFartherEpisode, resumeSecondsFor } from './historyProgressRules';
import { rowOfWatchedKey, type WatchedIndex } from './watchedIndexRules';
import { isWatchedRow } from './watchedRule';

/** The farthest of each series, by its id. */
function lastWatched(rows: readonly HistoryItem[]): Map<string, HistoryItem> {
  const last = new Map<string, HistoryItem>();
  for (const row of rows.filter(isWatchedRow)) {
    const held = last.get(row.imdbId);
    if (!held || isFartherEpisode(row, held)) last.set(row.imdbId, row);
  }
  return last;
}

/**
 * The rows that a profile keeps. Those with a place to go on from are cut last, and before them the last episode
 * watched of each series, which tells what comes next. That the others were watched is still in the watched index.
 */
export function limitHistory(rows: readonly HistoryItem[], limit: number): readonly HistoryItem[] {
  if (rows.length <= limit) return rows;
  const newest = newestFirst(rows, ({ watchedAt }) => watchedAt);
  const last = lastWatched(newest);
  const needOf = (row: HistoryItem) => {
    if (!isWatchedRow(row) || resumeSecondsFor(row) !== undefined) return 2;
    return last.get(row.imdbId) === row ? 1 : 0;
  };
  const kept = new Set(newest.toSorted((a, b) => needOf(b) - needOf(a)).slice(0, limit));
  return rows.filter((row) => kept.has(row));
}

/** Whether the last episode watched of a series was cut while there were later ones, which have been deleted since. */
export function lacksLastWatched(rows: readonly HistoryItem[], index: WatchedIndex): boolean {
  const last = lastWatched(rows);
  return index.some((key) => {
    const known = { ...rowOfWatchedKey(key), watchedAt: '' };
    if (known.episode === undefined) return false;
    const held = last.get(known.imdbId);
    return !held || isFartherEpisode(known, held);
  });
}
