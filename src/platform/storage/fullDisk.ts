import { showSystemToast } from '#/platform/toast';

const RETRY_MS = 5000;
/** One for each store that waits. */
const waits = new Set<Promise<void>>();

/** Chromium opens no database then, not even for reading. */
export const isDiskFull = (failure: unknown): boolean =>
  failure instanceof DOMException && failure.name === 'QuotaExceededError';

export const nextTry = () => new Promise((resolve) => setTimeout(resolve, RETRY_MS));

/** Ends when no store has anything left to save. */
export const untilAllSaved = () => Promise.all(waits);

/**
 * Tries to save until it no longer fails. Meanwhile the app goes on from memory, and the user is told once, whichever
 * store it is that waits.
 */
export async function untilSaved(save: () => Promise<void>): Promise<void> {
  try {
    await save();
  } catch (error) {
    console.error('[store] nothing can be saved for now:', error instanceof Error ? error.message : 'unknown');
    if (waits.size === 0) {
      showSystemToast(
        isDiskFull(error)
          ? 'The disk is full. Kinzo goes on, but can save nothing until there is room.'
          : 'The browser does not save what Kinzo gives it. Kinzo goes on, and keeps trying.',
      );
    }
    const wait = tryAgain(save).finally(() => waits.delete(wait));
    waits.add(wait);
    await wait;
  }
}

async function tryAgain(save: () => Promise<void>): Promise<void> {
  for (;;) {
    await nextTry();
    try {
      return await save();
    } catch {
      // Nothing has changed yet.
    }
  }
}
