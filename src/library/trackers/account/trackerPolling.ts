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

/** Does something after each wait, until it says that it is done or the answer is called. */
function repeat(clock: Clock, waitMs: () => number, step: (isWanted: () => boolean) => Promise<boolean>): Unsubscribe {
  let isEnded = false;
  let cancel: Unsubscribe = () => {};
  function next(): void {
    cancel = clock.after(waitMs(), async () => {
      const goesOn = await step(() => !isEnded);
      if (goesOn && !isEnded) next();
    });
  }
  next();
  return () => {
    isEnded = true;
    cancel();
  };
}

/** A new link's lists come within a minute. An answer that fails is not waited for any longer. */
export function pollFirstImport(clock: Clock, loadStatus: LoadStatus): Unsubscribe {
  let tries = 0;
  return repeat(
    clock,
    () => FIRST_IMPORT_POLL.intervalMs,
    async () => awaitingFirstImport(await loadStatus()) && ++tries < FIRST_IMPORT_POLL.tries,
  );
}

/** Waits for the user to approve us on the tracker's page. */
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

const LEAST_INTERVAL_SECONDS = 5;
const LEAST_LIFE_SECONDS = 60;
export const USUAL_CODE_LIFE_SECONDS = 900;
const SLOW_DOWN_MS = 5000;

/** Asks whether the code was typed, in the tracker's rhythm. That it has expired may be told more than once. */
export function pollPin(
  clock: Clock,
  { userCode, interval = LEAST_INTERVAL_SECONDS, expiresIn = USUAL_CODE_LIFE_SECONDS }: TrackerPinStart,
  ask: (userCode: string) => Promise<TrackerPinPoll>,
  { onConnected, onExpired }: { onConnected(): void; onExpired(): void },
): Unsubscribe {
  let waitMs = Math.max(LEAST_INTERVAL_SECONDS, interval) * 1000;
  const endsAt = clock.now() + Math.max(LEAST_LIFE_SECONDS, expiresIn) * 1000;
  return repeat(
    clock,
    () => waitMs,
    async (isWanted) => {
      if (clock.now() >= endsAt) {
        onExpired();
        return false;
      }
      // One question that fails is no reason to stop.
      const { status, slowDown } = await ask(userCode).catch(() => ({ status: 'unknown', slowDown: false }));
      if (slowDown) waitMs += SLOW_DOWN_MS;
      if (isWanted() && status === 'connected') onConnected();
      if (isWanted() && status === 'expired') onExpired();
      return status !== 'connected';
    },
  );
}
