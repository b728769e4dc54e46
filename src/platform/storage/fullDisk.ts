import { showSystemToast } from '#/platform/toast';

const RETRY_MS = 5000;
/** A promise for each store with unsaved changes. */
const waits = new Set<Promise<void>>();

/** Whether `failure` means a full disk. In Chromium, even opening a database for reading then fails. */
export const isDiskFull = (failure: unknown): boolean =>
  failure instanceof DOMException && failure.name === 'QuotaExceededError';

/**
 * Whether the browser refuses to store the data, as its settings may demand. In private windows, Firefox may throw
 * `InvalidStateError`, and some browsers can't store keys. After other errors a retry may help: the files are locked or
 * damaged, a newer browser wrote them, or the disk quota is used up.
 */
export const isStorageBlocked = (failure: unknown): boolean =>
  !(failure instanceof DOMException) || ['SecurityError', 'InvalidStateError', 'DataCloneError'].includes(failure.name);

export const waitForRetry = (ms = RETRY_MS) => new Promise((resolve) => setTimeout(resolve, ms));

/** Resolves when no store has unsaved changes. */
export const untilAllSaved = () => Promise.all(waits);

/**
 * Retries `save` until it succeeds. Meanwhile the app works from memory, and the user is notified once for all stores.
 */
export async function retryUntilSaved(save: () => Promise<void>): Promise<void> {
  try {
    await save();
  } catch (error) {
    console.error('[store] nothing can be saved for now:', error instanceof Error ? error.message : 'unknown');
    if (waits.size === 0) {
      showSystemToast(
        isDiskFull(error)
          ? 'The disk is full. Kinzo keeps running, but can’t save anything until there is space.'
          : 'The browser isn’t saving Kinzo’s data. Kinzo keeps running, and will keep trying.',
      );
    }
    const wait = tryAgain(save).finally(() => waits.delete(wait));
    waits.add(wait);
    await wait;
  }
}

async function tryAgain(save: () => Promise<void>): Promise<void> {
  for (;;) {
    await waitForRetry();
    try {
      return await save();
    } catch {
      // The loop tries again after the next delay.
    }
  }
}
