import type { Unsubscribe } from '#/platform/subscription';

/** The time of day and its timers, so that tests can let hours pass in no time. */
export interface Clock {
  /** Epoch milliseconds. */
  now(): number;
  /** Runs it once, unless the answer is called before. */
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

/** Milliseconds that only ever grow, whatever happens to the time of day. */
export const monotonicNow = (): number => performance.now();

/** For how long something has lasted: people put the time of day right while something waits. It tells no dates. */
export const monotonicClock: Clock = { ...systemClock, now: monotonicNow };

/** Null when it fails or comes too late. It goes on all the same, for whoever asks next. */
export function withinBudget<Value>(pending: Promise<Value>, ms: number, clock: Clock): Promise<Value | null> {
  return new Promise((resolve) => {
    const endTimer = clock.after(ms, () => resolve(null));
    void pending.then(resolve, () => resolve(null)).finally(endTimer);
  });
}
