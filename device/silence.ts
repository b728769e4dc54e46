import type { Readable } from 'node:stream';
import { ExternalFailure } from './externalHttp';

/** A host that sends nothing for so long, while more is wanted, is asked anew. */
const SILENCE_MS = 15_000;

/** Ends a body that stays silent while someone waits for it. A reader that takes its time is no silence. */
export function watchSilence(body: Readable) {
  let since: number | null = null;
  const clock = setInterval(() => {
    if (since === null || performance.now() - since < SILENCE_MS) return;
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
