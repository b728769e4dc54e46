import { apiErrorMessage, noResponseText } from '#/core/requests/apiErrorMessage';
import { isAwayStatus } from '#/core/requests/apiFailure';
import { RequestFailure } from '#/core/requests/requestClient';
import { asRecord } from '#/core/values/records';
import { t } from '#/i18n/messages';

/** The body of the backend's answer to a call that failed; empty when nobody answered. */
export function responseBody(failure: unknown): Readonly<Record<string, unknown>> {
  const body = failure instanceof RequestFailure ? failure.response?.data : undefined;
  return asRecord(body);
}

/** The request went out, or tried to, and nothing came back from the backend. */
export const hasNoResponse = (failure: unknown): boolean =>
  failure instanceof RequestFailure &&
  (failure.code === 'ERR_NETWORK' || failure.code === 'ECONNABORTED' || isAwayStatus(failure.response?.status ?? 0));

/**
 * What a person reads about an account call that failed: the backend's own words, which come in the app's language;
 * else what the status means on this screen; else what the device knows; else the fallback.
 */
export function accountFailureText(
  failure: unknown,
  fallback: string,
  byStatus: Readonly<Record<number, string>> = {},
): string {
  const { error } = responseBody(failure);
  if (typeof error === 'string' && error !== '') return error;
  // A time-out is no refusal, which the fallback would suggest.
  if (hasNoResponse(failure)) return noResponseText(failure);
  const status = failure instanceof RequestFailure ? failure.response?.status : undefined;
  return (status && byStatus[status]) || apiErrorMessage(failure, fallback);
}

/** Why signing in, or making an account, failed. */
export const authErrorMessage = (failure: unknown): string =>
  accountFailureText(failure, t('Authentication failed'), {
    401: t('Invalid email or password'),
    422: t('Check your details and try again'),
    429: t('Too many requests. Please wait a moment and try again.'),
  });
