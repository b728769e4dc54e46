import { t } from '#/i18n/messages';
import { orNotRunning } from './notRunning';

/** What the HTTP client and `requireField` say of a failure; no sentence for a person. */
const GENERIC_MESSAGE =
  /^(?:request failed with status code \d+|timeout of \d+ms exceeded|the account answered without .+)$/i;

interface FailureLike {
  isUntrusted?: unknown;
  response?: { data?: unknown };
  message?: unknown;
}

/** What a person reads when nobody has answered. */
export const noResponseText = (failure: unknown): string =>
  (failure as FailureLike | null | undefined)?.isUntrusted
    ? t("Kinzo's address can't be trusted: its certificate has run out or is not known here.")
    : orNotRunning(t("Couldn't reach Kinzo. Check your connection and try again."));

/** One line for the user about a backend call that failed. */
export function apiErrorMessage(failure: unknown, fallback: string): string {
  const { response, message } = (failure ?? {}) as FailureLike;
  const body = (response?.data ?? {}) as { error?: unknown; message?: unknown };
  const said = [body.error, body.message].find((text) => typeof text === 'string' && text.trim() !== '');
  if (typeof said === 'string') return said;
  const own = typeof message === 'string' ? message.trim() : '';
  if (own.toLowerCase() === 'network error') return noResponseText(failure);
  return response || !own || GENERIC_MESSAGE.test(own) ? fallback : own;
}
