import { type Clock, wait } from '#/core/clock';

const FIRST_GAP_MS = 5000;

/** Asks a host that could not be reached, or had an error, until it answers: longer from one try to the next. */
export async function askAgain<Result>(
  ask: () => Promise<Result | null>,
  clock: Clock,
  signal: AbortSignal | undefined,
  longestGapMs = 60_000,
): Promise<Result | null> {
  for (let gap = FIRST_GAP_MS; !signal?.aborted; gap = Math.min(gap * 2, longestGapMs)) {
    await wait(clock, gap);
    const result = signal?.aborted ? null : await ask();
    if (result) return result;
  }
  return null;
}
