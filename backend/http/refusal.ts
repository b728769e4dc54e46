import type { ContentfulStatusCode } from 'hono/utils/http-status';
import texts from '../../src/i18n/en/apiErrors.json';

/** The app translates an error by its key. The response also has the English text, for apps that don't know the key. */
export type RefusalKey = keyof typeof texts extends `api.errors.${infer Key}` ? Key : never;

export const isRefusalKey = (key: string): key is RefusalKey => `api.errors.${key}` in texts;

/** The text and key of an error, for HTTP and socket responses. */
export const wordsOf = (key: RefusalKey) => ({
  error: texts[`api.errors.${key}`].replaceAll("''", "'"),
  messageKey: `api.errors.${key}`,
});

/** Thrown by a route to send an error response. */
export class Refusal extends Error {
  constructor(
    readonly status: ContentfulStatusCode,
    readonly body: Record<string, unknown>,
    readonly headers: Record<string, string> = {},
  ) {
    super(String(body.error));
  }
}

export function refusal(
  status: ContentfulStatusCode,
  key: RefusalKey,
  more: Record<string, unknown> = {},
  headers: Record<string, string> = {},
): Refusal {
  const words = wordsOf(key);
  return new Refusal(status, { success: false, ...words, message: words.error, ...more }, headers);
}

/** For input that only a faulty client sends, so its text isn't translated. */
export function invalid(field: string, text: string): Refusal {
  return new Refusal(422, { success: false, error: text, message: text, details: [{ field, message: text }] });
}
