import { type KeyValueStorage, storage } from '#/core/storage';
import { textsIn } from '#/core/values/records';

/** Storage key of a profile's settings, or of those that apply while no profile is active. */
export const settingsKey = (profileId: string | null): string => (profileId ? `settings_${profileId}` : 'settings');

const UNSENT_KEY = 'settings_unsent';
const unsentKey = (profileId: string | null): string => (profileId ? `${UNSENT_KEY}_${profileId}` : UNSENT_KEY);

/** Storage key of the media servers last received from the backend. Differences from them are local changes. */
export const accountServersKey = (profileId: string): string => `settings_account_servers_${profileId}`;

/** For each profile, the names of settings with unsent changes. */
export function createUnsentSettings(storage: KeyValueStorage) {
  const of = (profileId: string | null) => textsIn(storage.getJSON(unsentKey(profileId)));

  function set(profileId: string | null, names: readonly string[]): void {
    if (names.length > 0) storage.setJSON(unsentKey(profileId), [...new Set(names)]);
    else storage.removeItem(unsentKey(profileId));
  }

  return {
    of,
    add: (profileId: string | null, names: readonly string[]) => set(profileId, [...of(profileId), ...names]),
    keep: (profileId: string, isKept: (name: string) => boolean) => set(profileId, of(profileId).filter(isKept)),
    /** Assigns changes that were made without a profile to `profileId`. */
    moveTo(profileId: string): void {
      set(profileId, [...of(profileId), ...of(null)]);
      set(null, []);
    },
    profiles(): string[] {
      const prefix = `${UNSENT_KEY}_`;
      return storage.getAllKeys().flatMap((key) => (key.startsWith(prefix) ? key.slice(prefix.length) : []));
    },
  };
}

/** The stored settings of the active profile, for code that runs before the stores exist. */
export function readActiveSettings(store: KeyValueStorage = storage) {
  return store.getJSON<Readonly<Record<string, unknown>>>(settingsKey(store.getItem('activeProfileId')));
}
