import type { ContentfulStatusCode } from 'hono/utils/http-status';
import texts from '../../src/i18n/en/apiErrors.json';

/** The app finds the text in the user's language by its key; the English one goes along for whoever does not know it. */
export type RefusalKey = keyof typeof texts extends `api.errors.${infer Key}` ? Key : never;

export const isRefusalKey = (key: string): key is RefusalKey => `api.errors.${key}` in texts;

/** What an respond says, also one over a socket. */
export const wordsOf = (key: RefusalKey) => ({
  error: texts[`api.errors.${key}`].replaceAll("''", "'"),
  messageKey: `api.errors.${key}`,
});

/** Thrown by a route; the caller gets it as the respond. */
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

/** For input that only a faulty client sends: no user reads it in another language. `field` names what was wrong. */
export function invalid(field: string, text: string): Refusal {
  return new Refusal(422, { success: false, error: text, message: text, details: [{ field, message: text }] });
}
