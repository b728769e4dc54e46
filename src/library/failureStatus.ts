import { RequestFailure } from '#/core/requests/requestClient';

/** The HTTP status of a failed request; undefined without a response. */
export const failureStatus = (error: unknown): number | undefined =>
  error instanceof RequestFailure ? error.response?.status : undefined;

/** Whether a request failed without a response. It may have arrived all the same. */
export const hasNoResponse = (error: unknown): boolean => error instanceof RequestFailure && !error.response;

/** Creates a check for queued writes: whether one has succeeded, or failed with a status that makes retries useless. */
export const settledBy =
  (...statuses: readonly number[]) =>
  (error?: unknown): boolean =>
    error == null || statuses.includes(failureStatus(error) ?? 0);
