import { DEFAULT_MARK_RUNTIME_SECONDS } from '#/library/history/historyLimit';
import { historyDurationSeconds, runtimeSeconds } from '#/library/history/historyProgressRules';
import type { PlayerEngineInput } from '../engineTypes';

/** Duration for a file that has none: the catalogue's or a default, but always beyond `position`. */
export const guessedDuration = (catalogRuntime: string | undefined, position: number): number =>
  Math.max(runtimeSeconds(catalogRuntime) ?? DEFAULT_MARK_RUNTIME_SECONDS, Math.ceil(position * 1.1));

/**
 * A file is incomplete if it ends before this share of the title's length. Versions of a film differ slightly in
 * length, episodes of a series a lot.
 */
const PART_OF_KNOWN = 0.8;
const PART_OF_USUAL_EPISODE = 0.5;

/** The title's duration in the history, or 0 if that is missing or was only guessed. */
export function durationBefore({ catalogRuntime, lastTime }: PlayerEngineInput): number {
  const before = lastTime ? historyDurationSeconds(lastTime) : 0;
  const guesses = [DEFAULT_MARK_RUNTIME_SECONDS, guessedDuration(catalogRuntime, lastTime?.currentTime ?? 0)];
  return guesses.includes(before) ? 0 : before;
}

/** The title's minimum length in seconds, if known. Prefers the duration in the history. */
export function minTitleDuration(input: PlayerEngineInput): number | undefined {
  const { type, catalogRuntime } = input;
  const before = durationBefore(input);
  if (before > 0) return before * PART_OF_KNOWN;
  const listed = runtimeSeconds(catalogRuntime);
  return listed && listed * (type === 'movie' ? PART_OF_KNOWN : PART_OF_USUAL_EPISODE);
}
