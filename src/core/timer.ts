import type { Clock } from './clock';

/** A timer with at most one pending run: a new start replaces the previous one. */
export function createTimer(clock: Clock) {
  let cancel = () => {};
  return {
    start(ms: number, run: () => void) {
      cancel();
      cancel = clock.after(ms, run);
    },
    repeat(ms: number, run: () => void) {
      const again = () => {
        cancel = clock.after(ms, again);
        run();
      };
      cancel();
      cancel = clock.after(ms, again);
    },
    cancel: () => cancel(),
  };
}
