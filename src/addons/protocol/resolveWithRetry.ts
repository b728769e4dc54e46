/** Long delays, since no user is waiting. */
const RETRY_DELAYS_MS = [3000, 6000];

export type ResolveOutcome =
  { status: 'answered'; imdbId: string | null } | { status: 'failed'; attempts: number; error: unknown };

/**
 * Retries a failed look-up after `RETRY_DELAYS_MS`, unless `isCancelled` by then. An empty result isn't retried. Never
 * throws.
 */
export async function resolveWithRetry(
  lookup: () => Promise<string | null | undefined>,
  { isCancelled = () => false }: { isCancelled?: () => boolean } = {},
): Promise<ResolveOutcome> {
  for (let attempts = 1; ; attempts++) {
    try {
      const imdbId = await lookup();
      return { status: 'answered', imdbId: typeof imdbId === 'string' && imdbId ? imdbId : null };
    } catch (error) {
      const delay = RETRY_DELAYS_MS[attempts - 1];
      if (delay === undefined) return { status: 'failed', attempts, error };
      await new Promise((resolve) => setTimeout(resolve, delay));
      if (isCancelled()) return { status: 'failed', attempts, error };
    }
  }
}
