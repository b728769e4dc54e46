import { GUEST_PROFILE_ID } from '#/core/session/guestProfile';
import { type KeyValueStorage, storage } from '#/core/storage';
import {
  changedNames,
  DEFAULT_SETTINGS,
  isSynced,
  type ProfileSettings,
  type StoredSettings,
  settingsFrom,
} from './profileSettings';
import { createUnsentSettings, settingsKey } from './storedSettings';

const engineFlag = (profileId: string | null) => `settings_migration_auto_engine_v3_${profileId ?? 'global'}`;

/** Once per profile, resets the video engine from "exo" to "auto". After that, the user may choose "exo" again. */
function migrateEngine(settings: ProfileSettings, isMigrated: boolean): ProfileSettings {
  return isMigrated || settings.videoPlayerEngine !== 'exo' ? settings : { ...settings, videoPlayerEngine: 'auto' };
}

/** A profile without settings of its own starts with those that apply while no profile is active. */
export function loadSettingsForProfile(profileId: string | null, store: KeyValueStorage = storage): ProfileSettings {
  const own = store.getJSON<StoredSettings>(settingsKey(profileId));
  const shared = own ?? store.getJSON<StoredSettings>(settingsKey(null));
  const isMigrated = [profileId, own ? profileId : null].some((id) => store.getItem(engineFlag(id)) !== null);
  const settings = migrateEngine(settingsFrom(shared), isMigrated);
  store.setItem(engineFlag(profileId), '1');
  if (profileId && !own && shared) {
    createUnsentSettings(store).moveTo(profileId);
    store.setJSON(settingsKey(profileId), settings);
  }
  return settings;
}

/**
 * For a guest who has created an account: their choices become those of the first profile. Unchanged defaults aren't
 * sent, since the account may have other choices from another device. Media servers are left out, since their
 * credentials aren't adopted either.
 */
export function adoptGuestSettings(storage: KeyValueStorage): void {
  const chosen = storage.getJSON<StoredSettings>(settingsKey(GUEST_PROFILE_ID));
  if (!chosen) return;
  const { mediaServers: _, ...choices } = settingsFrom(chosen);
  storage.setJSON(settingsKey(null), choices);
  storage.setItem(engineFlag(null), '1');
  createUnsentSettings(storage).add(null, changedNames(choices, DEFAULT_SETTINGS).filter(isSynced));
}
