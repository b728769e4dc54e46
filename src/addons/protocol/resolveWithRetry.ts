const RESOLVE_RETRY_DELAYS_MS: readonly number[] = [3000, 6000];

export type ResolveOutcome =
  { status: 'answered'; imdbId: string | null } | { status: 'failed'; attempts: number; error: unknown };

interface RetryOptions {
  delaysMs?: readonly number[];
  sleep?: (ms: number) => Promise<void>;
  /** Asked after each wait. */
  isCancelled?: () => boolean;
}

const wait = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms));

/** Asks again after fixed waits for as long as the look-up fails; an empty answer is an answer. Never fails. */
export async function resolveWithRetry(
  lookup: () => Promise<string | null | undefined>,
  { delaysMs = RESOLVE_RETRY_DELAYS_MS, sleep = wait, isCancelled = () => false }: RetryOptions = {},
): Promise<ResolveOutcome> {
  for (let attempts = 1; ; attempts++) {
    try {
      const imdbId = await lookup();
      return { status: 'answered', imdbId: typeof imdbId === 'string' && imdbId ? imdbId : null };
    } catch (error) {
      const delay = delaysMs[attempts - 1];
      if (delay === undefined) return { status: 'failed', attempts, error };
      await sleep(delay);
      if (isCancelled()) return { status: 'failed', attempts, error };
    }
  }
}
