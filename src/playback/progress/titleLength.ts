import { DEFAULT_MARK_RUNTIME_SECONDS } from '#/library/history/historyLimit';
import { historyDurationSeconds, runtimeSeconds } from '#/library/history/historyProgressRules';
import type { PlayerEngineInput } from '../engineTypes';

/** Of a file that states none: the catalogue's, or any, and always more than what has been seen. */
export const guessedLength = (catalogRuntime: string | undefined, position: number): number =>
  Math.max(runtimeSeconds(catalogRuntime) ?? DEFAULT_MARK_RUNTIME_SECONDS, Math.ceil(position * 1.1));

/** Cuts of one film differ a little, and an episode from the usual one by much. */
const PART_OF_KNOWN = 0.8;
const PART_OF_USUAL_EPISODE = 0.5;

/**
 * How many seconds the title lasts at the least, as far as anybody knows. The history says it best, but for the guesses
 * that marks and files without a length have left there.
 */
export function leastTitleLength({ type, catalogRuntime, lastTime }: PlayerEngineInput): number | undefined {
  const before = lastTime ? historyDurationSeconds(lastTime) : 0;
  const guesses = [DEFAULT_MARK_RUNTIME_SECONDS, guessedLength(catalogRuntime, lastTime?.currentTime ?? 0)];
  if (before > 0 && !guesses.includes(before)) return before * PART_OF_KNOWN;
  const listed = runtimeSeconds(catalogRuntime);
  return listed && listed * (type === 'movie' ? PART_OF_KNOWN : PART_OF_USUAL_EPISODE);
}
