import { isRecord } from '#/core/values/records';
import { type Message, t } from './messages';

const ERROR_KEY = /^api\.errors\.[A-Za-z0-9_.]+$/;

/**
 * Replaces the texts in the body of a backend error with the app's text for its `messageKey`. Other bodies are returned
 * unchanged.
 */
export function localizeApiError(body: unknown): unknown {
  if (!isRecord(body)) return body;
  const { messageKey, error, message } = body;
  if (typeof messageKey !== 'string' || !ERROR_KEY.test(messageKey)) return body;
  const text = t(messageKey as unknown as Message);
  if (text === '' || text === messageKey) return body;
  return {
    ...body,
    ...(typeof error === 'string' && { error: text }),
    ...(typeof message === 'string' && { message: text }),
  };
}
