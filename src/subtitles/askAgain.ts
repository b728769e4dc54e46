import { type Clock, wait } from '#/core/clock';

const FIRST_GAP_MS = 5000;

/** Asks a host that could not be reached, or had an error, until it answers: longer from one try to the next. */
export async function askAgain<Answer>(
  ask: () => Promise<Answer | null>,
  clock: Clock,
  signal: AbortSignal | undefined,
  longestGapMs = 60_000,
): Promise<Answer | null> {
  for (let gap = FIRST_GAP_MS; !signal?.aborted; gap = Math.min(gap * 2, longestGapMs)) {
    await wait(clock, gap);
    const answer = signal?.aborted ? null : await ask();
    if (answer) return answer;
  }
  return null;
}
