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
  const writtenAt = ([, entry]: [string, unknown]) => Number(asRecord(entry).t) || 0;
  return {
    read: (key: string) => asRecord(load()[key]),
    write(key: string, entry: Record<string, unknown>): void {
      const entries = Object.entries({ ...load(), [key]: { ...entry, t: now() } });
      const newest = entries.sort((a, b) => writtenAt(a) - writtenAt(b)).slice(-CAPACITY);
      try {
        storage.setJSON(storageKey, Object.fromEntries(newest));
      } catch {
        // A failed write is ignored, since the user's choice still applies to the current playback.
      }
    },
  };
}

export type StoredEntries = ReturnType<typeof createStoredEntries>;
