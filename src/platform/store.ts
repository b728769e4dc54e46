import { createListeners, type Unsubscribe } from './subscription';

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

export function createMemoryStore(values = new Map<string, string | boolean>()): KeyValueStore {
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

export const keyValueStore: KeyValueStore = createMemoryStore();

/** Must have ended before the app's first module loads. */
export async function openStore(): Promise<void> {}
