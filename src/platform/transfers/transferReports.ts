import { fetchCompanion } from '#/platform/launch';
import type { Unsubscribe } from '#/platform/subscription';
import type { TransferReport } from '../../../device/downloads/wire';
import { streamJsonLines } from './streamChunks';

const RECONNECT_MS = 1000;

/** null means that the companion can't be reached. */
type Listener = (report: TransferReport | null) => void;

/** By the transfer's ticket, since a new transfer may have the same id as an older one. */
const followers = new Map<string, Listener>();
let connection: AbortController | null = null;

/**
 * Reports a transfer's state at once, whenever it changes, and every `everyMs` while data arrives. Reconnects when the
 * companion restarts.
 */
export function followTransfer(ticket: string, everyMs: number | undefined, listener: Listener): Unsubscribe {
  followers.set(ticket, listener);
  // Reconnects, because each connection begins with the state of all transfers.
  connection?.abort();
  connection = new AbortController();
  listen(everyMs, connection.signal);
  return () => {
    // A later call may have replaced this listener.
    if (followers.get(ticket) === listener) followers.delete(ticket);
    if (followers.size === 0) connection?.abort();
  };
}

async function listen(everyMs: number | undefined, signal: AbortSignal): Promise<void> {
  while (!signal.aborted) {
    try {
      const { response, done } = await fetchCompanion('/downloads/reports', {
        body: JSON.stringify({ everyMs }),
        signal,
      });
      try {
        if (response.ok) {
          for await (const report of streamJsonLines<TransferReport>(response)) followers.get(report.ticket)?.(report);
        }
      } finally {
        done();
      }
    } catch {
      if (!signal.aborted) for (const listener of followers.values()) listener(null);
    }
    if (!signal.aborted) await new Promise((resolve) => setTimeout(resolve, RECONNECT_MS));
  }
}
