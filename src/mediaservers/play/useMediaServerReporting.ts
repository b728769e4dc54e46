import type { ServerPlayRef } from '#/core/servers/mediaServerTypes';

export interface ServerReporting {
  /** Has the next report sent at once. */
  noteSeek(): void;
}

const NOT_REPORTING: ServerReporting = { noteSeek() {} };

/** Keeps a server informed of its play while the player shows it. The position is in seconds. */
export function useMediaServerReporting(
  _ref: ServerPlayRef | null | undefined,
  _position: () => number,
  _paused: () => boolean,
  _finished: () => boolean,
): ServerReporting {
  return NOT_REPORTING;
}
