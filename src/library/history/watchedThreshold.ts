// The backend loads this file too, so it must not import anything.

/** The part of the duration from which a title counts as watched. */
export const WATCHED_RATIO = 0.945;
/** For titles without a position in seconds. */
const WATCHED_PERCENT = 95;

/** Null without any progress. */
export function isWatchedAt(
  seconds: number | undefined,
  duration: number | undefined,
  percent: number | undefined,
): boolean | null {
  if (seconds !== undefined && duration !== undefined && duration > 0) return seconds / duration >= WATCHED_RATIO;
  return percent === undefined ? null : percent >= WATCHED_PERCENT;
}
