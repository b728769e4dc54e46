import type { Clock } from '#/core/clock';
import { createTimer } from '#/core/timer';
import type { Unsubscribe } from '#/platform/subscription';
import { isRefusal } from './apiFailure';
import type { BackendOnline } from './backendOnline';
import { createRefusalBackoff } from './refusalBackoff';
import { errorSummary } from './requestClient';
import { SYNC_DEBOUNCE_MS } from './retryDelays';
import type { UnsentWork } from './unsentWork';

export interface BackendTaskServices {
  clock: Clock;
  backendOnline: Pick<BackendOnline, 'subscribe' | 'tryLater' | 'addUnsent'>;
}

interface BackendWork {
  /** Names the task in console warnings. */
  name: string;
  /** Syncs the device with the backend. Called for each run, so it must read the current state when it starts. */
  work(): Promise<void>;
  onEnd?(hasSucceeded: boolean): void;
  /** For a task that uploads local changes, so that they can be sent before the user leaves. */
  unsent?: Pick<UnsentWork, 'name' | 'isThere'>;
}

/**
 * A task that has to succeed eventually, such as a sync. After a failure it runs again when the backend is online,
 * and ever more rarely while the backend refuses it. Runs never overlap: calling `run` during one queues another,
 * which includes all changes made until then.
 */
export function createBackendTask(
  { clock, backendOnline }: BackendTaskServices,
  { name, work, onEnd, unsent }: BackendWork,
) {
  const burst = createTimer(clock);
  const refusals = createRefusalBackoff(clock);
  let runs: { now?: Promise<boolean>; next?: Promise<boolean> } = {};
  let hasFailed = false;

  async function attempt(own: typeof runs): Promise<boolean> {
    let failure: unknown;
    hasFailed = false;
    try {
      await work();
    } catch (error) {
      failure = error ?? 'unknown';
    }
    own.now = undefined;
    if (own !== runs) return false;
    hasFailed = failure !== undefined;
    if (isRefusal(failure)) refusals.note(name);
    else refusals.forget(name);
    if (hasFailed) {
      console.warn(`[${name}] The account could not be reached or refused:`, errorSummary(failure));
      if (!isRefusal(failure)) backendOnline.tryLater();
    }
    onEnd?.(!hasFailed);
    return !hasFailed;
  }

  /** Resolves to whether the run succeeded. */
  function run(): Promise<boolean> {
    const own = runs;
    if (!own.now) {
      burst.cancel();
      own.now = attempt(own);
      return own.now;
    }
    own.next ??= own.now.then(() => {
      own.next = undefined;
      return own === runs && run();
    });
    return own.next;
  }

  return {
    run,
    /** Debounces a burst of changes. */
    runSoon: () => burst.start(SYNC_DEBOUNCE_MS, () => void run()),
    /** For a change of account or profile. Drops queued runs, and ignores the result of a running one. */
    reset(): void {
      burst.cancel();
      runs = {};
      hasFailed = false;
      refusals.forget(name);
    },
    /** Repeats failed runs when the backend is online. */
    connect(): Unsubscribe {
      const ends = [
        backendOnline.subscribe(() => {
          if (hasFailed && !refusals.isTooEarly(name)) void run();
        }),
        ...(unsent ? [backendOnline.addUnsent({ ...unsent, send: run })] : []),
      ];
      return () => {
        burst.cancel();
        for (const end of ends) end();
      };
    },
  };
}
