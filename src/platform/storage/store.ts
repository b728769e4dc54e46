import { enterBackground } from '#/platform/device/appState';
import { createListeners, type Unsubscribe } from '#/platform/subscription';
import { showSystemToast } from '#/platform/toast';
import { isDiskFull, isStorageBlocked, untilAllSaved, waitForRetry } from './fullDisk';
import { persistChanges } from './persistChanges';
import { keepSecretsInMemory } from './secureStore';
import { openStoreDatabase, type StoreDatabase, type StoredValue } from './storeDatabase';
import { acquireTabLock, showNotice } from './tabLock';

const RETRY_MS = 1000;
const NOTICE_DELAY_MS = 3000;
const UNREADABLE_TIMEOUT_MS = 15_000;

/**
 * Key-value store for strings and booleans, with synchronous reads and writes in memory. In the browser, `openStore`
 * makes it persistent. Unit tests use the memory alone.
 */
export interface KeyValueStore {
  getString(key: string): string | undefined;
  getBoolean(key: string): boolean | undefined;
  set(key: string, value: string | boolean): void;
  remove(key: string): void;
  removeAll(): void;
  keys(): string[];
  /** Calls `listener` with the key after every write and removal. */
  onChange(listener: (key: string) => void): Unsubscribe;
}

export function createMemoryStore(values = new Map<string, StoredValue>()): KeyValueStore {
  const changed = createListeners<[string]>('store');
  return {
    getString(key) {
      const value = values.get(key);
      return typeof value === 'string' ? value : undefined;
    },
    getBoolean(key) {
      const value = values.get(key);
      return typeof value === 'boolean' ? value : undefined;
    },
    set(key, value) {
      values.set(key, value);
      changed.emit(key);
    },
    remove(key) {
      if (values.delete(key)) changed.emit(key);
    },
    removeAll() {
      const keys = [...values.keys()];
      values.clear();
      for (const key of keys) changed.emit(key);
    },
    keys: () => [...values.keys()],
    onChange: changed.add,
  };
}

const values = new Map<string, StoredValue>();

export const keyValueStore: KeyValueStore = createMemoryStore(values);

/**
 * Loads the store from the browser's database, and from then on saves every change there. Must be awaited before the
 * app's first module is imported. Only one tab at a time has the store open.
 */
export async function openStore(): Promise<void> {
  let saving: ReturnType<typeof persistChanges> | undefined;
  try {
    await acquireTabLock(async () => {
      await untilAllSaved();
      enterBackground();
    });
    const database = await openWhenReadable(() => void saving?.recover());
    for (const [key, value] of database.values) values.set(key, value);
    saving = persistChanges(values, database);
    keyValueStore.onChange(saving.change);
  } catch (error) {
    console.error('[store] nothing can be saved:', error instanceof Error ? error.message : 'unknown');
    // The stored secrets belong to the data that couldn't be opened, and perhaps to another user than this run's.
    keepSecretsInMemory();
    showSystemToast(
      isStorageBlocked(error)
        ? 'This browser doesn’t let Kinzo save anything, so it starts empty every time.'
        : 'The browser can’t open Kinzo’s saved data. Until it can, Kinzo starts empty.',
    );
  }
}

/**
 * Asks the browser not to evict Kinzo's data when space runs low. Firefox shows a permission prompt, so call this when
 * the user saves something.
 */
export function requestPersistentStorage(): void {
  navigator.storage?.persist().catch(() => {});
}

/**
 * Waits while the disk is full, and for some seconds while the data can't be read. Starting without the data would sign
 * the user out.
 */
async function openWhenReadable(onClosed: () => void): Promise<StoreDatabase> {
  const startedAt = performance.now();
  let failure: unknown;
  let closeNotice = () => {};
  // The timer starts before the first failure, since Firefox itself retries for ten seconds.
  const timer = setTimeout(() => {
    closeNotice = showNotice(
      isDiskFull(failure)
        ? 'The disk is full, so Kinzo can’t open its saved data. It will start as soon as there is space.'
        : 'Kinzo is waiting for its saved data. Another program may be using it, or your disk space may be used up.',
    );
  }, NOTICE_DELAY_MS);
  try {
    for (;;) {
      const isLastTry = performance.now() - startedAt >= UNREADABLE_TIMEOUT_MS;
      try {
        return await openStoreDatabase(onClosed, isLastTry);
      } catch (error) {
        failure = error;
        if (!isDiskFull(error) && (isLastTry || isStorageBlocked(error))) throw error;
      }
      await waitForRetry(RETRY_MS);
    }
  } finally {
    clearTimeout(timer);
    closeNotice();
  }
}
