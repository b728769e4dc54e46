import type { Unsubscribe } from '#/platform/subscription';

/** Runs the task at the first idle moment; the answer takes it back. */
export function whenIdle(task: () => void): Unsubscribe {
  if (typeof requestIdleCallback === 'undefined') {
    const timer = setTimeout(task, 0);
    return () => clearTimeout(timer);
  }
  const handle = requestIdleCallback(task);
  return () => cancelIdleCallback(handle);
}
