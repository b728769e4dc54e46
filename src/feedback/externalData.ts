import { RequestFailure } from '#/core/requests/requestClient';

/** Returns the trimmed text, or null if nothing is left or the value is no text. */
export const trimmedOrNull = (value: unknown): string | null => (typeof value === 'string' && value.trim()) || null;

/** Returns the response of a failed request, or undefined if there was none. */
export const errorResponseOf = (error: unknown) => (error instanceof RequestFailure ? error.response : undefined);
