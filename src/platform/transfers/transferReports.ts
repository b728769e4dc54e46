import { askDevice } from '#/platform/launch';
import type { Unsubscribe } from '#/platform/subscription';
import type { TransferReport } from '../../../device/downloads/wire';
import { streamLines } from './streamChunks';

const RECONNECT_MS = 1000;

/** Without a report, the companion is away. */
type Listener = (report: TransferReport | null) => void;

/** By the tickets of the transfers. */
const followers = new Map<string, Listener>();
let line: AbortController | null = null;

/**
 * Hears how one transfer stands, now, whenever its state changes and every `everyMs` while it grows, over restarts of
 * the companion.
 */
export function followTransfer(ticket: string, everyMs: number | undefined, hear: Listener): Unsubscribe {
  followers.set(ticket, hear);
  // A new line begins with how all transfers stand.
  line?.abort();
  line = new AbortController();
  listen(everyMs, line.signal);
  return () => {
    // Somebody else may follow it by now.
    if (followers.get(ticket) === hear) followers.delete(ticket);
    if (followers.size === 0) line?.abort();
  };
}

async function listen(everyMs: number | undefined, signal: AbortSignal): Promise<void> {
  while (!signal.aborted) {
    try {
      const { response, done } = await askDevice('/downloads/reports', { body: JSON.stringify({ everyMs }), signal });
      try {
        if (response.ok) {
          for await (const report of streamLines<TransferReport>(response)) followers.get(report.ticket)?.(report);
        }
      } finally {
        done();
      }
    } catch {
      if (!signal.aborted) for (const hear of followers.values()) hear(null);
    }
    if (!signal.aborted) await new Promise((resolve) => setTimeout(resolve, RECONNECT_MS));
  }
}
