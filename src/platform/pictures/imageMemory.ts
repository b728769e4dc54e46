import type { Unsubscribe } from '#/platform/subscription';

/** The browser looks after the pictures that it has decoded. */
export function clearImageMemory(): void {}

/** The system is short of memory. A browser never says so. */
export function onMemoryWarning(_listener: () => void): Unsubscribe {
  return () => {};
}
