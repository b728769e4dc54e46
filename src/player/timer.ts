import type { Clock } from '#/core/clock';

/** At most one pending run: a new start takes the place of the one before. */
export function createTimer(clock: Clock) {
  let cancel = () => {};
  return {
    start(ms: number, run: () => void) {
      cancel();
      cancel = clock.after(ms, run);
    },
    cancel: () => cancel(),
  };
}
