import { newestFirst } from '#/core/values/times';
import type { HistoryItem } from './historyItem';
import { isFartherEpisode, resumeSecondsFor } from './historyProgressRules';
import { isWatchedRow } from './watchedRule';

/**
 * The rows that a profile keeps. Those with a place to go on from are cut last, and before them the last episode
 * watched of each series, which tells what comes next. That the others were watched is still in the watched index.
 */
export function limitHistory(rows: readonly HistoryItem[], limit: number): readonly HistoryItem[] {
  if (rows.length <= limit) return rows;
  const newest = newestFirst(rows, ({ watchedAt }) => watchedAt);
  const farthest = new Map<string, HistoryItem>();
  for (const row of newest.filter(isWatchedRow)) {
    const held = farthest.get(row.imdbId);
    if (!held || isFartherEpisode(row, held)) farthest.set(row.imdbId, row);
  }
  const needOf = (row: HistoryItem) => {
    if (!isWatchedRow(row) || resumeSecondsFor(row) !== undefined) return 2;
    return farthest.get(row.imdbId) === row ? 1 : 0;
  };
  const kept = new Set(newest.toSorted((a, b) => needOf(b) - needOf(a)).slice(0, limit));
  return rows.filter((row) => kept.has(row));
}
