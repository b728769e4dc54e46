import type { MediaServerStatus } from '../rules/serverStatus';

/** A failed request to a media server. The message contains neither the server nor the item, since it may be logged. */
export class MediaServerError extends Error {
  override name = 'MediaServerError';
  constructor(
    readonly status: MediaServerStatus,
    /** The response's status, or null without a response. */
    readonly http: number | null = null,
    readonly isTimeout = false,
  ) {
    super(`media server ${status}${http ? ` ${http}` : ''}`);
  }
}

export const statusOf = (error: unknown): MediaServerStatus =>
  error instanceof MediaServerError ? error.status : 'ERROR';
