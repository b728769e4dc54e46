import type { MediaServerStatus } from '../rules/serverStatus';

/** A failed call of a media server. Its message names neither the server nor the item. */
export class MediaServerError extends Error {
  override name = 'MediaServerError';
  constructor(
    readonly status: MediaServerStatus,
    /** The status of the answer; null when there was none. */
    readonly http: number | null = null,
  ) {
    super(`media server ${status}${http ? ` ${http}` : ''}`);
  }
}

export const statusOf = (error: unknown): MediaServerStatus =>
  error instanceof MediaServerError ? error.status : 'ERROR';
