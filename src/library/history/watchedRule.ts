import { parseNumber } from '#/core/values/numbers';
import type { HistoryItem } from './historyItem';
import { isWatchedAt } from './watchedThreshold';

type Watching = Pick<HistoryItem, 'progress' | 'duration' | 'progressSeconds' | 'durationSeconds'>;

const lengthOf = (row: Watching) => parseNumber(row.durationSeconds) ?? parseNumber(row.duration);

/** Null if the row has no progress. */
export const watchedState = (row: Watching | null | undefined): boolean | null =>
  row ? isWatchedAt(parseNumber(row.progressSeconds), lengthOf(row), parseNumber(row.progress)) : null;

export const isWatchedRow = (row: Watching | null | undefined): boolean => watchedState(row) === true;

/** The position in whole seconds to send for a watched row. */
export function watchedSecondsOf(row: Watching): number {
  const seconds = parseNumber(row.progressSeconds);
  const length = lengthOf(row) ?? 0;
  if (seconds !== undefined && seconds > 0) return Math.round(length > 0 ? Math.min(seconds, length) : seconds);
  if (length <= 0) return 0;
  const percent = Math.min(parseNumber(row.progress) ?? 0, 100);
  return Math.max(0, Math.min(Math.round((percent / 100) * length), Math.round(length)));
}
