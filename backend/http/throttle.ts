import { setTimeout as wait } from 'node:timers/promises';
import { fingerprint } from '../accounts/secrets';
import type { Clock } from '../clock';
import { type RefusalKey, refusal } from './refusal';

interface ThrottleRule {
  limit: number;
  windowMs: number;
  text?: RefusalKey;
}

/** Whoever names ever new keys gets no more memory than these take. */
const MOST_KEYS = 100_000;

/**
 * The last few attempts of each key within a window of time, in memory only. Keys are kept as fingerprints, since they may
 * be texts of any length.
 */
function createAttempts(clock: Clock, windowMs: number, most: number) {
  /** The key that was counted last stands last. */
  const attempts = new Map<string, number[]>();
  const isRecent = (at: number) => at > clock.now() - windowMs;
  const recent = (text: string) => attempts.get(fingerprint(text))?.filter(isRecent) ?? [];

  return {
    recent,
    add(text: string): void {
      const times = [...recent(text), clock.now()].slice(-most);
      for (const [key, others] of attempts) {
        if (others.some(isRecent) && attempts.size < MOST_KEYS) break;
        attempts.delete(key);
      }
      attempts.delete(fingerprint(text));
      attempts.set(fingerprint(text), times);
    },
    forget: (text: string) => void attempts.delete(fingerprint(text)),
  };
}

/** Lets each key, an account or an address say, do something `limit` times in any `windowMs`. */
export function createThrottle(
  clock: Clock,
  { limit, windowMs, text = 'tooManyRequestsPleaseTryAgain' }: ThrottleRule,
) {
  const attempts = createAttempts(clock, windowMs, limit);

  /** Refuses with 429 and the seconds to wait whoever has had all their attempts. */
  function check(key: string): void {
    const recent = attempts.recent(key);
    if (recent.length < limit) return;
    const retryAfterSeconds = Math.ceil((Math.min(...recent) + windowMs - clock.now()) / 1000);
    throw refusal(429, text, { retryAfterSeconds }, { 'Retry-After': String(retryAfterSeconds) });
  }

  /** Counts one attempt, or refuses it. */
  function take(key: string): void {
    check(key);
    attempts.add(key);
  }

  return {
    take,
    /** For what counts only by its outcome. */
    check,
    count: attempts.add,
    reset: attempts.forget,
    /** A guess at a secret. It counts before it is checked, so that many at once get no further; a right one resets. */
    async guess(key: string, isRight: () => Promise<boolean>): Promise<boolean> {
      take(key);
      if (!(await isRight())) return false;
      attempts.forget(key);
      return true;
    },
  };
}

/**
 * For what its owner must always get at, while strangers may try it too: after `free` attempts in any `windowMs` each
 * further one waits longer, up to `mostMs`, and none is refused.
 */
export function createBrake(
  clock: Clock,
  { free, windowMs, mostMs }: { free: number; windowMs: number; mostMs: number },
) {
  const attempts = createAttempts(clock, windowMs, 2 * free);
  return async (key: string): Promise<void> => {
    const over = attempts.recent(key).length - free;
    attempts.add(key);
    if (over > 0) await wait((mostMs * over) / free);
  };
}
