import type { KeyValueStorage } from '#/core/storage';

const MAX_ALTERNATES = 8;
const keyOf = (entryId: string) => `media_server_alternates_v1_${entryId}`;

/** Further local addresses that a server has reported. They stay on this device. */
export function readAlternates(storage: KeyValueStorage, entryId: string): string[] {
  const stored = storage.getJSON(keyOf(entryId));
  return Array.isArray(stored) ? stored.filter((address) => typeof address === 'string') : [];
}

export function writeAlternates(storage: KeyValueStorage, entryId: string, addresses: readonly string[]): void {
  if (addresses.length === 0) storage.removeItem(keyOf(entryId));
  else storage.setJSON(keyOf(entryId), addresses.slice(0, MAX_ALTERNATES));
}
