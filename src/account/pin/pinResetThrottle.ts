import { RequestFailure } from '#/core/requests/requestClient';
import { t } from '#/i18n/messages';
import { retryAfterSecondsFrom } from '../signIn/resendCooldown';

const FREE_FAILURES = 2;
const FIRST_LOCK_MS = 30_000;
const MAX_LOCK_MS = 300_000;

/** Limits guesses of the account's password: from the third failure on, each one blocks new attempts for longer. */
export function createPinResetThrottle(now: () => number = Date.now) {
  let failures = 0;
  let lockedUntil = 0;
  return {
    recordPinResetFailure(): void {
      failures += 1;
      const locks = failures - FREE_FAILURES;
      if (locks > 0) lockedUntil = now() + Math.min(FIRST_LOCK_MS * 2 ** (locks - 1), MAX_LOCK_MS);
    },
    pinResetLockRemainingMs: (): number => Math.max(0, lockedUntil - now()),
    resetPinResetThrottle(): void {
      failures = 0;
      lockedUntil = 0;
    },
  };
}

export type PinResetThrottle = ReturnType<typeof createPinResetThrottle>;

/** Shared by all profiles and accounts until the app restarts. */
export const pinResetThrottle = createPinResetThrottle();

export function formatPinResetWait(ms: number): string {
  const seconds = Math.ceil(ms / 1000);
  if (seconds < 60)
    return t('{secondsCount, plural, one {{seconds} second} other {{seconds} seconds}}', {
      seconds: String(seconds),
      secondsCount: seconds,
    });
  const minutes = Math.ceil(seconds / 60);
  return t('{minutesCount, plural, one {{minutes} minute} other {{minutes} minutes}}', {
    minutes: String(minutes),
    minutesCount: minutes,
  });
}

export const tooManyAttemptsText = (waitMs: number): string =>
  t('Too many attempts. Try again in {formatPinResetWait}.', { formatPinResetWait: formatPinResetWait(waitMs) });

/** Says how long to wait if the backend has throttled a request. Undefined if it hasn't, or names no delay. */
export function throttledText(failure: unknown): string | undefined {
  const isThrottled = failure instanceof RequestFailure && failure.response?.status === 429;
  const seconds = isThrottled ? retryAfterSecondsFrom(failure) : undefined;
  return seconds === undefined ? undefined : tooManyAttemptsText(seconds * 1000);
}
