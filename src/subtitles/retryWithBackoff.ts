import { type Clock, wait } from '#/core/clock';

const FIRST_GAP_MS = 5000;

/** Calls `ask` with growing delays until it returns a result. Returns null once `signal` aborts. */
export async function retryWithBackoff<Result>(
  ask: () => Promise<Result | null>,
  clock: Clock,
  signal: AbortSignal | undefined,
  maxGapMs = 60_000,
): Promise<Result | null> {
  for (let gap = FIRST_GAP_MS; !signal?.aborted; gap = Math.min(gap * 2, maxGapMs)) {
    await wait(clock, gap);
    const result = signal?.aborted ? null : await ask();
    if (result) return result;
  }
  return null;
}
