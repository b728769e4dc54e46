import { apiErrorMessage, noResponseText } from '#/core/requests/apiErrorMessage';
import { isGatewayError } from '#/core/requests/apiFailure';
import { RequestFailure } from '#/core/requests/requestClient';
import { asRecord } from '#/core/values/records';
import { t } from '#/i18n/messages';

/** The response body of a failed request; empty without a response. */
export function responseBody(failure: unknown): Readonly<Record<string, unknown>> {
  const body = failure instanceof RequestFailure ? failure.response?.data : undefined;
  return asRecord(body);
}

/** Whether the backend did not respond: no connection, a timeout or a gateway's error. */
export const hasNoResponse = (failure: unknown): boolean =>
  failure instanceof RequestFailure &&
  (failure.code === 'ERR_NETWORK' || failure.code === 'ECONNABORTED' || isGatewayError(failure.response?.status ?? 0));

/**
 * The text for a failed account request. In order of preference: the backend's message, a text for a missing response,
 * the screen's own text for the status, the failure's message, and the fallback.
 */
export function accountFailureText(
  failure: unknown,
  fallback: string,
  byStatus: Readonly<Record<number, string>> = {},
): string {
  const { error } = responseBody(failure);
  if (typeof error === 'string' && error !== '') return error;
  // Not `fallback`, which would suggest that the backend refused the request.
  if (hasNoResponse(failure)) return noResponseText(failure);
  const status = failure instanceof RequestFailure ? failure.response?.status : undefined;
  return (status && byStatus[status]) || apiErrorMessage(failure, fallback);
}

export const authErrorMessage = (failure: unknown): string =>
  accountFailureText(failure, t('Authentication failed'), {
    401: t('Invalid email or password'),
    422: t('Check your details and try again'),
    429: t('Too many requests. Please wait a moment and try again.'),
  });
