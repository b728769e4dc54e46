import type { Clock } from '../clock';
import { type RefusalKey, refusal } from './refusal';

interface ThrottleRule {
  limit: number;
  windowMs: number;
  text?: RefusalKey;
}

/** Lets each key, an account or an address say, do something `limit` times in any `windowMs`. Kept in memory only. */
export function createThrottle(
  clock: Clock,
  { limit, windowMs, text = 'tooManyRequestsPleaseTryAgain' }: ThrottleRule,
) {
  /** The key that was counted last stands last. */
  const attempts = new Map<string, number[]>();

  /** Counts one attempt, or refuses it with 429 and the seconds to wait. */
  function take(key: string): void {
    const now = clock.now();
    const isRecent = (at: number) => at > now - windowMs;
    for (const [other, times] of attempts) {
      if (times.some(isRecent)) break;
      attempts.delete(other);
    }
    const recent = attempts.get(key)?.filter(isRecent) ?? [];
    if (recent.length >= limit) {
      const retryAfterSeconds = Math.ceil((Math.min(...recent) + windowMs - now) / 1000);
      throw refusal(429, text, { retryAfterSeconds }, { 'Retry-After': String(retryAfterSeconds) });
    }
    attempts.delete(key);
    attempts.set(key, [...recent, now]);
  }

  return {
    take,
    reset: (key: string) => void attempts.delete(key),
    /** A guess at a secret. It counts before it is checked, so that many at once get no further; a right one resets. */
    async guess(key: string, isRight: () => Promise<boolean>): Promise<boolean> {
      take(key);
      if (!(await isRight())) return false;
      attempts.delete(key);
      return true;
    },
  };
}
