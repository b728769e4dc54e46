import { type KeyValueStorage, keyValueStorage } from '#/core/storage';

/** Where a profile's settings lie; without a profile, those that stand while nobody is active. */
export const settingsKey = (profileId: string | null): string => (profileId ? `settings_${profileId}` : 'settings');

/** The names of a profile's changed settings, from when their push is due until the account has taken it. */
export const unsentSettingsKey = (profileId: string): string => `settings_unsent_${profileId}`;

/** Set while a new account has not heard of what its owner chose as a guest. */
export const UNSENT_GUEST_CHOICES_KEY = 'settings_unsent_guest_choices';

/** As they were stored for whoever is active, for code that can't wait for the holders. */
export function readActiveSettings(storage: KeyValueStorage = keyValueStorage) {
  return storage.getJSON<Readonly<Record<string, unknown>>>(settingsKey(storage.getItem('activeProfileId')));
}
