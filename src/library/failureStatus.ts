import { RequestFailure } from '#/core/requests/requestClient';

/** The HTTP status of a failed request; undefined without a response. */
export const failureStatus = (error: unknown): number | undefined =>
  error instanceof RequestFailure ? error.response?.status : undefined;

/**
 * Whether a request failed without a response. A proxy's gateway error counts too, since `apiClient` reports it as a
 * lost connection. The server may have processed the request all the same.
 */
export const hasNoResponse = (error: unknown): boolean => error instanceof RequestFailure && !error.response;

/**
 * Creates a function that tells whether a queued write is done: it succeeded (no `error`), or it failed with one of
 * `statuses`, for which a retry is useless.
 */
export const isFinalFailure =
  (...statuses: readonly number[]) =>
  (error?: unknown): boolean =>
    error == null || statuses.includes(failureStatus(error) ?? 0);
