import type { Unsubscribe } from '#/platform/subscription';

/** Runs `task` when the browser is idle. The returned function cancels it. */
export function whenIdle(task: () => void): Unsubscribe {
  if (typeof requestIdleCallback === 'undefined') {
    const timer = setTimeout(task, 0);
    return () => clearTimeout(timer);
  }
  const handle = requestIdleCallback(task);
  return () => cancelIdleCallback(handle);
}
