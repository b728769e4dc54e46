import { RequestFailure } from '#/core/requests/requestClient';

/** The HTTP status that a request failed with; nothing when no answer came. */
export const failureStatus = (error: unknown): number | undefined =>
  error instanceof RequestFailure ? error.response?.status : undefined;

/** Whether the request may not have arrived, or only its answer did not. */
export const hasNoResponse = (error: unknown): boolean => error instanceof RequestFailure && !error.response;

/** For queued writes: whether nothing is left to do, because it succeeded or because it never will. */
export const settledBy =
  (...statuses: readonly number[]) =>
  (error?: unknown): boolean =>
    error == null || statuses.includes(failureStatus(error) ?? 0);
