import type { ContentfulStatusCode } from 'hono/utils/http-status';
import texts from '../../src/i18n/en/apiErrors.json';

/** The app translates an error by its key. The response also has the English text, for apps that don't know the key. */
export type ErrorKey = keyof typeof texts extends `api.errors.${infer Key}` ? Key : never;

export const isErrorKey = (key: string): key is ErrorKey => `api.errors.${key}` in texts;

/** The text and key of an error, for HTTP and socket responses. */
export const errorFields = (key: ErrorKey) => ({
  error: texts[`api.errors.${key}`].replaceAll("''", "'"),
  messageKey: `api.errors.${key}`,
});

/** Thrown by a route to send an error response. */
export class HttpError extends Error {
  constructor(
    readonly status: ContentfulStatusCode,
    readonly body: Record<string, unknown>,
    readonly headers: Record<string, string> = {},
  ) {
    super(String(body.error));
  }
}

export function httpError(
  status: ContentfulStatusCode,
  key: ErrorKey,
  more: Record<string, unknown> = {},
  headers: Record<string, string> = {},
): HttpError {
  const fields = errorFields(key);
  return new HttpError(status, { success: false, ...fields, message: fields.error, ...more }, headers);
}

/** An error that only a faulty client causes. Its text isn't translated, since users don't see it. */
export function invalid(field: string, text: string): HttpError {
  return new HttpError(422, { success: false, error: text, message: text, details: [{ field, message: text }] });
}
