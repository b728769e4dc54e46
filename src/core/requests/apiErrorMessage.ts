import { t } from '#/i18n/messages';
import { orRestartHint } from './restartHint';

/** Technical messages of the HTTP client and `requireField`, which users never see. */
const GENERIC_MESSAGE =
  /^(?:request failed with status code \d+|timeout of \d+ms exceeded|the account answered without .+)$/i;

interface FailureLike {
  isUntrusted?: unknown;
  response?: { data?: unknown };
  message?: unknown;
}

/** The message to show to the user after a request without a response. */
export const noResponseText = (failure: unknown): string =>
  (failure as FailureLike | null | undefined)?.isUntrusted
    ? t("Couldn't connect to Kinzo securely: its certificate has expired or isn't trusted.")
    : orRestartHint(t("Couldn't reach Kinzo. Check your connection and try again."));

/** The message to show to the user after a failed request to the backend. */
export function apiErrorMessage(failure: unknown, fallback: string): string {
  const { response, message } = (failure ?? {}) as FailureLike;
  const body = (response?.data ?? {}) as { error?: unknown; message?: unknown };
  const said = [body.error, body.message].find((text) => typeof text === 'string' && text.trim() !== '');
  if (typeof said === 'string') return said;
  const own = typeof message === 'string' ? message.trim() : '';
  if (own.toLowerCase() === 'network error') return noResponseText(failure);
  return response || !own || GENERIC_MESSAGE.test(own) ? fallback : own;
}
