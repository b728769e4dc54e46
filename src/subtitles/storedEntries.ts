import type { KeyValueStorage } from '#/core/storage';
import { asRecord } from '#/core/values/records';

const CAPACITY = 300;

/** Entries with their time of writing, stored under one key. The oldest are removed beyond `CAPACITY`. */
export function createStoredEntries(
  storage: Pick<KeyValueStorage, 'getJSON' | 'setJSON'>,
  storageKey: string,
  now: () => number,
) {
  const load = () => asRecord(storage.getJSON(storageKey));
  const writtenAt = (entry: unknown) => Number(asRecord(entry).t) || 0;
  return {
    /** The newest entry under one of `keys`. */
    read(...keys: string[]): Record<string, unknown> {
      const entries = load();
      return asRecord(keys.map((key) => entries[key]).sort((a, b) => writtenAt(b) - writtenAt(a))[0]);
    },
    write(key: string, entry: Record<string, unknown>): void {
      const entries = Object.entries({ ...load(), [key]: { ...entry, t: now() } });
      const newest = entries.sort(([, a], [, b]) => writtenAt(a) - writtenAt(b)).slice(-CAPACITY);
      try {
        storage.setJSON(storageKey, Object.fromEntries(newest));
      } catch {
        // A failed write is ignored, since the user's choice still applies to the current playback.
      }
    },
  };
}

export type StoredEntries = ReturnType<typeof createStoredEntries>;
