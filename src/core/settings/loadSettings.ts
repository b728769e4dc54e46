import { type KeyValueStorage, keyValueStorage } from '#/core/storage';
import { mergeWithDefaults, type ProfileSettings, type StoredSettings } from './profileSettings';
import { settingsKey } from './storedSettings';

/** Once for each profile: whoever had the platform's engine set gets the automatic choice, and may go back. */
function migrateEngine(settings: ProfileSettings, profileId: string | null, storage: KeyValueStorage): ProfileSettings {
  const flag = `settings_migration_auto_engine_v3_${profileId ?? 'global'}`;
  if (storage.getItem(flag)) return settings;
  storage.setItem(flag, '1');
  return { ...settings, videoPlayerEngine: settings.videoPlayerEngine === 'exo' ? 'auto' : settings.videoPlayerEngine };
}

/** A profile that has no record of its own begins with the one that stands for no profile. */
export function loadSettingsForProfile(profileId: string | null, storage = keyValueStorage): ProfileSettings {
  const own = storage.getJSON<StoredSettings>(settingsKey(profileId));
  const shared = own ?? storage.getJSON<StoredSettings>(settingsKey(null));
  const settings = migrateEngine(mergeWithDefaults(shared), profileId, storage);
  if (profileId && !own && shared) storage.setJSON(settingsKey(profileId), settings);
  return settings;
}
