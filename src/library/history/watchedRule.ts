import { parseNumber } from '#/core/values/numbers';
import type { HistoryItem } from './historyItem';

/** The part of the duration from which a title counts as watched. */
export const WATCHED_RATIO = 0.945;
/** For rows without a position in seconds. */
const WATCHED_PERCENT = 95;

type Watching = Pick<HistoryItem, 'progress' | 'duration' | 'progressSeconds' | 'durationSeconds'>;

const lengthOf = (row: Watching) => parseNumber(row.durationSeconds) ?? parseNumber(row.duration);

/** Null if the row has no progress. */
export function watchedState(row: Watching | null | undefined): boolean | null {
  if (!row) return null;
  const seconds = parseNumber(row.progressSeconds);
  const length = lengthOf(row);
  if (seconds !== undefined && length !== undefined && length > 0) return seconds / length >= WATCHED_RATIO;
  const percent = parseNumber(row.progress);
  return percent === undefined ? null : percent >= WATCHED_PERCENT;
}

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
