import { RequestFailure } from '#/core/requests/requestClient';

/** The text without the white space around it; null for anything else and when nothing is left. */
export const trimmedOrNull = (value: unknown): string | null => (typeof value === 'string' && value.trim()) || null;

/** The answer with which a request was refused; nothing when none came. */
export const refusalOf = (error: unknown) => (error instanceof RequestFailure ? error.response : undefined);
