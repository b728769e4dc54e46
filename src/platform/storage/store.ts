import { enterBackground } from '#/platform/device/appState';
import { createListeners, type Unsubscribe } from '#/platform/subscription';
import { showSystemToast } from '#/platform/toast';
import { isDiskFull, nextTry, untilAllSaved } from './fullDisk';
import { becomeOnlyPage, showNotice } from './otherTab';
import { keepSaved } from './saving';
import { openStoreDatabase, type StoreDatabase, type StoredValue } from './storeDatabase';

/**
 * The key-value store: texts and booleans, read and written at once from memory.
 * In Node (unit tests) it lives in memory alone.
 */
export interface KeyValueStore {
  getString(key: string): string | undefined;
  getBoolean(key: string): boolean | undefined;
  set(key: string, value: string | boolean): void;
  remove(key: string): void;
  removeAll(): void;
  keys(): string[];
  /** Told the key after every write and removal. */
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
 * Fills the store from the browser's database and keeps it saved there from then on. Must have ended before the app's
 * first module loads. One page at a time has the store.
 */
export async function openStore(): Promise<void> {
  let saving: ReturnType<typeof keepSaved> | undefined;
  try {
    await becomeOnlyPage(async () => {
      await untilAllSaved();
      enterBackground();
    });
    const database = await openWhenThereIsRoom(() => void saving?.recover());
    for (const [key, value] of database.values) values.set(key, value);
    saving = keepSaved(values, database);
    keyValueStore.onChange(saving.change);
  } catch (error) {
    console.error('[store] nothing can be saved:', error instanceof Error ? error.message : 'unknown');
    showSystemToast(
      // What Chromium says where a quota is used up, which it takes for no full disk.
      error instanceof DOMException && error.name === 'UnknownError'
        ? 'The browser can’t open what Kinzo has saved. Your space on the disk may be used up. Until it can, Kinzo starts empty.'
        : 'This browser does not let Kinzo keep anything: it starts empty every time.',
    );
  }
}

/**
 * Asks the browser not to make room at Kinzo's cost. Firefox passes the question on to the user, so it is for a moment
 * in which they save something.
 */
export function askToKeepData(): void {
  navigator.storage?.persist().catch(() => {});
}

/** What was saved is still there on a full disk. Starting without it would sign the user out. */
async function openWhenThereIsRoom(onClosed: () => void): Promise<StoreDatabase> {
  let closeNotice: (() => void) | undefined;
  for (;;) {
    try {
      const database = await openStoreDatabase(onClosed);
      closeNotice?.();
      return database;
    } catch (error) {
      if (!isDiskFull(error)) throw error;
      closeNotice ??= showNotice(
        'The disk is full, and Kinzo can’t open what it has saved. It starts as soon as there is room.',
      );
      await nextTry();
    }
  }
}
