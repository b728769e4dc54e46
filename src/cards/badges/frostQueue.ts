import { whenIdle } from '#/platform/device/idle';
import type { Unsubscribe } from '#/platform/subscription';

/** Blurring is expensive, so only this many badges start to blur per frame. */
const GRANTS_PER_FRAME = 4;

interface FrostEnvironment {
  whenIdle(run: () => void): void;
  onNextFrame(run: () => void): void;
}

/**
 * Creates a queue that lets badges blur their background: first come, first served, a few per frame and only while the
 * app is idle. On a slow device, badges that appear during a long scroll are thus not blurred until it ends.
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
