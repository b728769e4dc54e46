import { setTimeout as wait } from 'node:timers/promises';
import { hashToken } from '../accounts/secrets';
import type { Clock } from '../clock';
import { type ErrorKey, httpError } from './httpError';

interface ThrottleRule {
  limit: number;
  windowMs: number;
  text?: ErrorKey;
}

/** Limits the memory that a client can fill with ever new keys. */
const MAX_KEYS = 100_000;

/** Recent attempts per key, in memory only. Keys are stored as fingerprints, since they can be very long. */
function createAttempts(clock: Clock, windowMs: number, most: number) {
  /** Times of the attempts by key. The key with the latest attempt comes last. */
  const attempts = new Map<string, number[]>();
  const isRecent = (at: number) => at > clock.now() - windowMs;
  const recent = (text: string) => attempts.get(hashToken(text))?.filter(isRecent) ?? [];

  return {
    recent,
    add(text: string): void {
      const times = [...recent(text), clock.now()].slice(-most);
      for (const [key, others] of attempts) {
        if (others.some(isRecent) && attempts.size < MAX_KEYS) break;
        attempts.delete(key);
      }
      attempts.delete(hashToken(text));
      attempts.set(hashToken(text), times);
    },
    forget: (text: string) => void attempts.delete(hashToken(text)),
  };
}

/** Allows each key, such as an account or address, `limit` attempts within `windowMs`. */
export function createThrottle(
  clock: Clock,
  { limit, windowMs, text = 'tooManyRequestsPleaseTryAgain' }: ThrottleRule,
) {
  const attempts = createAttempts(clock, windowMs, limit);

  /** Throws 429 with the seconds to wait if the key has no attempts left. */
  function check(key: string): void {
    const recent = attempts.recent(key);
    if (recent.length < limit) return;
    const retryAfterSeconds = Math.ceil((Math.min(...recent) + windowMs - clock.now()) / 1000);
    throw httpError(429, text, { retryAfterSeconds }, { 'Retry-After': String(retryAfterSeconds) });
  }

  /** Counts an attempt, or throws if none is left. */
  function take(key: string): void {
    check(key);
    attempts.add(key);
  }

  return {
    take,
    /** `check` and `count` are for attempts that count only after a certain outcome. */
    check,
    count: attempts.add,
    reset: attempts.forget,
    /** Counts a guess before checking it, since others may run in parallel. A correct guess resets the count. */
    async guess(key: string, isRight: () => Promise<boolean>): Promise<boolean> {
      take(key);
      if (!(await isRight())) return false;
      attempts.forget(key);
      return true;
    },
  };
}

/**
 * Delays attempts instead of rejecting them, so that strangers can't lock out an account's owner. After `free`
 * attempts within `windowMs`, each further one waits longer, up to `maxMs`.
 */
export function createSlowdown(
  clock: Clock,
  { free, windowMs, maxMs }: { free: number; windowMs: number; maxMs: number },
) {
  const attempts = createAttempts(clock, windowMs, 2 * free);
  return async (key: string): Promise<void> => {
    const over = attempts.recent(key).length - free;
    attempts.add(key);
    if (over > 0) await wait((maxMs * over) / free);
  };
}
