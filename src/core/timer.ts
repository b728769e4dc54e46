import type { Clock } from './clock';

/** At most one pending run: a new start takes the place of the one before. */
export function createTimer(clock: Clock) {
  let cancel = () => {};
  return {
    start(ms: number, run: () => void) {
      cancel();
      cancel = clock.after(ms, run);
    },
    /** Runs it again and again, until it is cancelled. */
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
