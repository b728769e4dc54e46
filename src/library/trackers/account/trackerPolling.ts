import type { Clock } from '#/core/clock';
import type { Unsubscribe } from '#/platform/subscription';
import {
  awaitingFirstImport,
  BROWSER_CONNECT_POLL,
  browserConnectPollStep,
  FIRST_IMPORT_POLL,
} from '../trackerRegistry';
import type { TrackerPinPoll, TrackerPinStart } from '../trackerServices';
import type { TrackerState } from '../trackerStore';

type LoadStatus = TrackerState['loadStatus'];

/** Calls `step` after each wait, until it resolves to false or the returned function is called. */
function repeat(clock: Clock, waitMs: () => number, step: (isWanted: () => boolean) => Promise<boolean>): Unsubscribe {
  let isEnded = false;
  let cancel: Unsubscribe = () => {};
  function next(): void {
    cancel = clock.after(waitMs(), async () => {
      const isUnfinished = await step(() => !isEnded);
      if (isUnfinished && !isEnded) next();
    });
  }
  next();
  return () => {
    isEnded = true;
    cancel();
  };
}

/** Polls until the lists of a newly linked account have been imported. Stops if the status fails to load. */
export function pollFirstImport(clock: Clock, loadStatus: LoadStatus): Unsubscribe {
  let tries = 0;
  return repeat(
    clock,
    () => FIRST_IMPORT_POLL.intervalMs,
    async () => awaitingFirstImport(await loadStatus()) && ++tries < FIRST_IMPORT_POLL.tries,
  );
}

/** Polls until the user has approved Kinzo on the tracker's page. */
export function pollApproval(
  clock: Clock,
  loadStatus: LoadStatus,
  onEnd: (result: 'connected' | 'expired') => void,
): Unsubscribe {
  const startedAt = clock.now();
  return repeat(
    clock,
    () => BROWSER_CONNECT_POLL.intervalMs,
    async (isWanted) => {
      const result = browserConnectPollStep(startedAt, clock.now(), await loadStatus());
      if (result !== 'wait' && isWanted()) onEnd(result);
      return result === 'wait';
    },
  );
}

const MIN_INTERVAL_SECONDS = 5;
const MIN_CODE_LIFETIME_SECONDS = 60;
export const DEFAULT_CODE_LIFETIME_SECONDS = 900;
const SLOW_DOWN_MS = 5000;

/** Polls whether the code was entered, at the tracker's interval. May call `onExpired` more than once. */
export function pollPin(
  clock: Clock,
  { userCode, interval = MIN_INTERVAL_SECONDS, expiresIn = DEFAULT_CODE_LIFETIME_SECONDS }: TrackerPinStart,
  ask: (userCode: string) => Promise<TrackerPinPoll>,
  { onConnected, onExpired }: { onConnected(): void; onExpired(): void },
): Unsubscribe {
  let waitMs = Math.max(MIN_INTERVAL_SECONDS, interval) * 1000;
  const endsAt = clock.now() + Math.max(MIN_CODE_LIFETIME_SECONDS, expiresIn) * 1000;
  return repeat(
    clock,
    () => waitMs,
    async (isWanted) => {
      if (clock.now() >= endsAt) {
        onExpired();
        return false;
      }
      // A single failed request doesn't end the polling.
      const { status, slowDown } = await ask(userCode).catch(() => ({ status: 'unknown', slowDown: false }));
      if (slowDown) waitMs += SLOW_DOWN_MS;
      if (isWanted() && status === 'connected') onConnected();
      if (isWanted() && status === 'expired') onExpired();
      return status !== 'connected';
    },
  );
}
