import { whenIdle } from '#/platform/device/idle';
import type { Unsubscribe } from '#/platform/subscription';

/** Blurring is dear: this many pills turn frosted in one frame. */
const GRANTS_PER_FRAME = 4;

interface FrostEnvironment {
  whenIdle(run: () => void): void;
  onNextFrame(run: () => void): void;
}

/**
 * Hands out blur in the order of asking, a little with each frame and only where the app has a moment to spare: while a
 * long screen is being scrolled on a slow device, pills stay flat.
 */
export function createFrostQueue({ whenIdle, onNextFrame }: FrostEnvironment): (grant: () => void) => Unsubscribe {
  const pending = new Set<() => void>();
  let isScheduled = false;

  const schedule = () => {
    if (isScheduled) return;
    isScheduled = true;
    whenIdle(() =>
      onNextFrame(() => {
        isScheduled = false;
        for (const grant of [...pending].slice(0, GRANTS_PER_FRAME)) {
          pending.delete(grant);
          grant();
        }
        if (pending.size > 0) schedule();
      }),
    );
  };

  return (grant) => {
    pending.add(grant);
    schedule();
    return () => pending.delete(grant);
  };
}

export const requestFrost = createFrostQueue({ whenIdle, onNextFrame: (run) => requestAnimationFrame(run) });
