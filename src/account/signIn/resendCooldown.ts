import { RequestFailure } from '#/core/requests/requestClient';
import { parseNumber } from '#/core/values/numbers';
import { asRecord } from '#/core/values/records';
import { t } from '#/i18n/messages';
import type { Unsubscribe } from '#/platform/subscription';
import { responseBody } from '../failureText';

const RESEND_COOLDOWN_CODE = 'VERIFICATION_RESEND_COOLDOWN';
/** Default if the backend names no delay. */
const RESEND_COOLDOWN_SECONDS = 60;
const MAX_SECONDS = 3600;
const TICK_MS = 250;

function wholeSeconds(value: unknown): number | undefined {
  const number = parseNumber(value);
  return number !== undefined && number > 0 ? Math.min(Math.ceil(number), MAX_SECONDS) : undefined;
}

/** Reads the delay before the next request from a response or an error. */
export function retryAfterSecondsFrom(value: unknown): number | undefined {
  const { retryAfterSeconds, retryAfterMs, data } = asRecord(value);
  const response = value instanceof RequestFailure ? value.response : undefined;
  const sources = [
    retryAfterSeconds,
    typeof retryAfterMs === 'number' ? retryAfterMs / 1000 : undefined,
    responseBody(value).retryAfterSeconds,
    response?.headers['retry-after'],
    asRecord(data).retryAfterSeconds,
  ];
  return sources.map(wholeSeconds).find((seconds) => seconds !== undefined);
}

function isResendCooldownError(failure: unknown): boolean {
  if (!(failure instanceof RequestFailure)) return false;
  const { code, error } = responseBody(failure);
  if (code === RESEND_COOLDOWN_CODE || failure.response?.status === 429) return true;
  const text = typeof error === 'string' ? error : failure.message;
  return /wait before requesting another code/i.test(text);
}

export const cooldownAfterSend = (reply: unknown): number => retryAfterSecondsFrom(reply) ?? RESEND_COOLDOWN_SECONDS;

/** Undefined if the request failed for another reason than the cooldown. */
export const cooldownFromError = (failure: unknown): number | undefined =>
  isResendCooldownError(failure) ? cooldownAfterSend(failure) : undefined;

export const resendButtonLabel = (secondsLeft: number): string =>
  secondsLeft > 0 ? t('Send again in {secondsLeft} s', { secondsLeft: String(secondsLeft) }) : t('Send the code again');

export const resendCooldownMessage = (seconds: number): string =>
  t('A code was sent recently. You can ask for a new one in {seconds} s.', { seconds: String(seconds) });

/**
 * Each account's remaining time until another code can be requested. It is kept when the screen closes. The timer runs
 * only while there are subscribers and a pending cooldown.
 */
export function createResendCooldown(now: () => number = Date.now, tickMs = TICK_MS) {
  const deadlines = new Map<string, number>();
  const listeners = new Set<() => void>();
  let ticker: ReturnType<typeof setInterval> | undefined;

  function secondsLeft(key: string): number {
    const left = (deadlines.get(key) ?? 0) - now();
    if (left > 0) return Math.ceil(left / 1000);
    deadlines.delete(key);
    return 0;
  }

  function emit(): void {
    for (const listener of [...listeners]) listener();
  }

  function followNeed(): void {
    const isNeeded = listeners.size > 0 && [...deadlines.keys()].some((key) => secondsLeft(key) > 0);
    if (isNeeded) {
      ticker ??= setInterval(() => {
        emit();
        followNeed();
      }, tickMs);
      return;
    }
    clearInterval(ticker);
    ticker = undefined;
  }

  return {
    secondsLeft,
    start(key: string, seconds: unknown): void {
      const length = wholeSeconds(seconds);
      if (length === undefined) return;
      deadlines.set(key, now() + length * 1000);
      emit();
      followNeed();
    },
    subscribe(listener: () => void): Unsubscribe {
      const own = () => listener();
      listeners.add(own);
      followNeed();
      return () => {
        listeners.delete(own);
        if (listeners.size === 0) followNeed();
      };
    },
  };
}

export const resendCooldown = createResendCooldown();
