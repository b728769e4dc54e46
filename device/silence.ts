import type { Readable } from 'node:stream';
import { ExternalFailure } from './externalHttp';

const SILENCE_TIMEOUT_MS = 15_000;

/**
 * Ends `body` with an error if no data arrives for too long after `wait`. The time after `rest`, while the reader is
 * busy, doesn't count.
 */
export function watchSilence(body: Readable) {
  let since: number | null = null;
  const clock = setInterval(() => {
    if (since === null || performance.now() - since < SILENCE_TIMEOUT_MS) return;
    body.destroy(new ExternalFailure('timeout', 'The host sent nothing more'));
  }, 1000);
  return {
    wait: () => {
      since = performance.now();
    },
    rest: () => {
      since = null;
    },
    end: () => clearInterval(clock),
  };
}
