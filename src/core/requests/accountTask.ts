import type { Clock } from '#/core/clock';
import { createTimer } from '#/core/timer';
import type { Unsubscribe } from '#/platform/subscription';
import { SYNC_DEBOUNCE_MS } from './accountWaits';
import { isRefusal } from './apiFailure';
import type { BackendOnline } from './backendOnline';
import { createRefusals } from './refusals';
import { errorSummary } from './requestClient';
import type { UnsentWork } from './unsentWork';

export interface AccountTaskServices {
  clock: Clock;
  reach: Pick<BackendOnline, 'subscribe' | 'tryLater' | 'addUnsent'>;
}

interface AccountWork {
  /** For the console, when it fails. */
  name: string;
  /** Brings the device and the account together, as both are by then. */
  work(): Promise<void>;
  onEnd?(hasSucceeded: boolean): void;
  /** For one that sends what was done here. */
  unsent?: Pick<UnsentWork, 'name' | 'isThere'>;
}

/**
 * Something that has to be done with the account until it succeeds. One that fails is done again when the account can be
 * reached, and ever more rarely while the account refuses it. It never runs twice at a time: whoever asks during a run gets
 * the one after it, which is sure to know all that was done until then.
 */
export function createAccountTask({ clock, reach }: AccountTaskServices, { name, work, onEnd, unsent }: AccountWork) {
  const burst = createTimer(clock);
  const refusals = createRefusals(clock);
  let runs: { now?: Promise<boolean> | undefined; next?: Promise<boolean> | undefined } = {};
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
      if (!isRefusal(failure)) reach.tryLater();
    }
    onEnd?.(!hasFailed);
    return !hasFailed;
  }

  /** Whether it succeeded. */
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
    /** A moment after the last of a burst of changes. */
    runSoon: () => burst.start(SYNC_DEBOUNCE_MS, () => void run()),
    /** For another account: what was begun or waits for the one before says nothing about it. */
    reset(): void {
      burst.cancel();
      runs = {};
      hasFailed = false;
      refusals.forget(name);
    },
    /** Follows the account until the answer is called. */
    connect(): Unsubscribe {
      const ends = [
        reach.subscribe(() => {
          if (hasFailed && !refusals.isTooEarly(name)) void run();
        }),
        ...(unsent ? [reach.addUnsent({ ...unsent, send: run })] : []),
      ];
      return () => {
        burst.cancel();
        for (const end of ends) end();
      };
    },
  };
}
