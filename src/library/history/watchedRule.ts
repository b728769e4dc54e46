import { numberOf } from '#/core/values/numbers';
import type { HistoryItem } from './historyItem';

/** Of the length, measured in seconds. */
export const WATCHED_RATIO = 0.945;
/** For rows that know their progress only in percent. */
const WATCHED_PERCENT = 95;

type Watching = Pick<HistoryItem, 'progress' | 'duration' | 'progressSeconds' | 'durationSeconds'>;

const lengthOf = (row: Watching) => numberOf(row.durationSeconds) ?? numberOf(row.duration);

/** Null when the row does not tell. */
export function watchedState(row: Watching | null | undefined): boolean | null {
  if (!row) return null;
  const seconds = numberOf(row.progressSeconds);
  const length = lengthOf(row);
  if (seconds !== undefined && length !== undefined && length > 0) return seconds / length >= WATCHED_RATIO;
  const percent = numberOf(row.progress);
  return percent === undefined ? null : percent >= WATCHED_PERCENT;
}

export const isWatchedRow = (row: Watching | null | undefined): boolean => watchedState(row) === true;

/** The whole seconds to report of a watched row. */
export function watchedSecondsOf(row: Watching): number {
  const seconds = numberOf(row.progressSeconds);
  const length = lengthOf(row) ?? 0;
  if (seconds !== undefined && seconds > 0) return Math.round(length > 0 ? Math.min(seconds, length) : seconds);
  if (length <= 0) return 0;
  const percent = Math.min(numberOf(row.progress) ?? 0, 100);
  return Math.max(0, Math.min(Math.round((percent / 100) * length), Math.round(length)));
}
