import type { KeyValueStorage } from '#/core/storage';

const LAST_KNOWN_PREFIX = 'last_known_v1_';

/** `owners` are the user's id and, for a value per profile, the profile's id. Returns null if one is missing. */
export function lastKnownKey(name: string, ...owners: (string | undefined)[]): string | null {
  const ids = owners.map((id) => id?.trim());
  return ids.every(Boolean) ? LAST_KNOWN_PREFIX + [name, ...ids].join('_') : null;
}

export function readLastKnown(storage: KeyValueStorage, key: string | null): boolean | null {
  const value = key && storage.getJSON(key);
  return typeof value === 'boolean' ? value : null;
}

/** Null removes the entry. */
export function writeLastKnown(storage: KeyValueStorage, key: string | null, value: boolean | null): void {
  if (!key) return;
  if (value === null) storage.removeItem(key);
  else storage.setJSON(key, value);
}
