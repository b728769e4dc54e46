import { type KeyValueStorage, storage } from '#/core/storage';
import { textsIn } from '#/core/values/records';

/** Where a profile's settings lie; without a profile, those that stand while nobody is active. */
export const settingsKey = (profileId: string | null): string => (profileId ? `settings_${profileId}` : 'settings');

const UNSENT_KEY = 'settings_unsent';
const unsentKey = (profileId: string | null): string => (profileId ? `${UNSENT_KEY}_${profileId}` : UNSENT_KEY);

/** Where the media servers lie that the account is known to have: what differs from them was done here. */
export const accountServersKey = (profileId: string): string => `settings_account_servers_${profileId}`;

/** The names of the settings that were changed here, for each profile, until the account has taken them. */
export function createUnsentNames(storage: KeyValueStorage) {
  const of = (profileId: string | null) => textsIn(storage.getJSON(unsentKey(profileId)));

  function set(profileId: string | null, names: readonly string[]): void {
    if (names.length > 0) storage.setJSON(unsentKey(profileId), [...new Set(names)]);
    else storage.removeItem(unsentKey(profileId));
  }

  return {
    of,
    add: (profileId: string | null, names: readonly string[]) => set(profileId, [...of(profileId), ...names]),
    keep: (profileId: string, isKept: (name: string) => boolean) => set(profileId, of(profileId).filter(isKept)),
    /** What was chosen before there was a profile becomes its own. */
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

/** As they were stored for whoever is active, for code that can't wait for the holders. */
export function readActiveSettings(store: KeyValueStorage = storage) {
  return store.getJSON<Readonly<Record<string, unknown>>>(settingsKey(store.getItem('activeProfileId')));
}
