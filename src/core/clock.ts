import type { Unsubscribe } from '#/platform/subscription';

/** The current time and timers, which tests can replace. */
export interface Clock {
  /** In milliseconds. */
  now(): number;
  after(ms: number, run: () => void): Unsubscribe;
}

export const systemClock: Clock = {
  now: Date.now,
  after(ms, run) {
    const timer = setTimeout(run, ms);
    return () => clearTimeout(timer);
  },
};

export const wait = (clock: Clock, ms: number): Promise<void> =>
  new Promise((resolve) => void clock.after(ms, resolve));

/** Milliseconds since the page was opened. Unlike `Date.now()`, unaffected by changes of the system time. */
export const monotonicNow = (): number => performance.now();

/** For durations, not for dates. */
export const monotonicClock: Clock = { ...systemClock, now: monotonicNow };

/** Resolves to null if `pending` fails or takes longer than `ms`. The work itself isn't cancelled. */
export function withinBudget<Value>(pending: Promise<Value>, ms: number, clock: Clock): Promise<Value | null> {
  return new Promise((resolve) => {
    const endTimer = clock.after(ms, () => resolve(null));
    void pending.then(resolve, () => resolve(null)).finally(endTimer);
  });
}
