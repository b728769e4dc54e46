import { RequestFailure } from '#/core/requests/requestClient';

/** The HTTP status that a request failed with; nothing when no answer came. */
export const failureStatus = (error: unknown): number | undefined =>
  error instanceof RequestFailure ? error.response?.status : undefined;

/** Whether the request may not have arrived, or only its answer did not. */
export const isUnanswered = (error: unknown): boolean => error instanceof RequestFailure && !error.response;

/** The account has read what was sent, and can't take it. */
const INVALID = [400, 422];

/** For queued writes: whether nothing is left to do, because it succeeded or because it never will. */
export const settledBy =
  (...statuses: readonly number[]) =>
  (error?: unknown): boolean =>
    error == null || [...INVALID, ...statuses].includes(failureStatus(error) ?? 0);
