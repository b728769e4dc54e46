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

/**
 * The title's minimum length in seconds, if known. Prefers the duration in the history, unless that was only guessed.
 */
export function minTitleDuration({ type, catalogRuntime, lastTime }: PlayerEngineInput): number | undefined {
  const before = lastTime ? historyDurationSeconds(lastTime) : 0;
  const guesses = [DEFAULT_MARK_RUNTIME_SECONDS, guessedDuration(catalogRuntime, lastTime?.currentTime ?? 0)];
  if (before > 0 && !guesses.includes(before)) return before * PART_OF_KNOWN;
  const listed = runtimeSeconds(catalogRuntime);
  return listed && listed * (type === 'movie' ? PART_OF_KNOWN : PART_OF_USUAL_EPISODE);
}
