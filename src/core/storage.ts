import { type KeyValueStore, keyValueStore } from '#/platform/storage/store';
import { openBackendStorage, storagePrefix } from './backendStorage';
import { API_BASE_URL } from './constants';

/** The device's key-value store with JSON values. Missing or malformed data never throws. */
export interface KeyValueStorage {
  getItem(key: string): string | null;
  setItem(key: string, value: string): void;
  removeItem(key: string): void;
  /** Null if the key is missing or its text isn't JSON. Callers validate the value. */
  getJSON<Value = unknown>(key: string): Value | null;
  setJSON(key: string, value: unknown): void;
  clear(): void;
  getAllKeys(): string[];
}

type DeviceStorage = KeyValueStore & KeyValueStorage;

export function createStorage(raw: KeyValueStore): DeviceStorage {
  return {
    ...raw,
    getItem: (key) => raw.getString(key) ?? null,
    setItem: raw.set,
    removeItem: raw.remove,
    getJSON<Value>(key: string): Value | null {
      try {
        return JSON.parse(raw.getString(key) || 'null') as Value | null;
      } catch {
        return null;
      }
    },
    setJSON: (key, value) => raw.set(key, JSON.stringify(value)),
    clear: raw.removeAll,
    getAllKeys: raw.keys,
  };
}

export const storage: DeviceStorage = createStorage(openBackendStorage(keyValueStore, storagePrefix(API_BASE_URL)));
