import { createListeners, type Unsubscribe } from '#/platform/subscription';

/** The browser looks after the pictures that it has decoded. What the app keeps of pictures itself is dropped here. */
const cleared = createListeners('imageMemory');

export const onImageMemoryClear = cleared.add;
export const clearImageMemory = cleared.emit;

/** The system is short of memory. A browser never says so. */
export function onMemoryWarning(_listener: () => void): Unsubscribe {
  return () => {};
}
