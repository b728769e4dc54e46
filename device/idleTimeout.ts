import type { Readable } from 'node:stream';
import { ExternalFailure } from './externalHttp';

const IDLE_TIMEOUT_MS = 15_000;

/**
 * Ends `body` with an error if no data arrives for too long after `start`. The time after `pause`, while the reader is
 * busy, doesn't count.
 */
export function createIdleTimeout(body: Readable) {
  let since: number | null = null;
  const clock = setInterval(() => {
    if (since === null || performance.now() - since < IDLE_TIMEOUT_MS) return;
    body.destroy(new ExternalFailure('timeout', 'The host sent nothing more'));
  }, 1000);
  return {
    start: () => {
      since = performance.now();
    },
    pause: () => {
      since = null;
    },
    end: () => clearInterval(clock),
  };
}
