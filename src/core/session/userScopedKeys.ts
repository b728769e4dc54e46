import { DEFAULT_SETTINGS } from '#/core/settings/profileSettings';
import { settingsKey } from '#/core/settings/storedSettings';
import type { KeyValueStorage } from '#/core/storage';
import { asRecord } from '#/core/values/records';
import { GUEST_PROFILE_ID } from './guestProfile';

/** What belongs to the signed-in user. Everything else stays with the device, caches and the language among it. */
const FIXED_KEYS = [
  'activeProfileId',
  'activeProfileIsKid',
  'profiles',
  'hasNoParentalPin',
  'library',
  'history',
  'settings',
  'addons',
  'installedAddons',
  'addonsListUpdatedAt',
  'addonsListUnsent',
  'kinzo.sync.lastSyncAt',
  'kinzo.sync.datedAhead',
];

const PREFIXES = [
  'library_',
  'history_',
  'watched_index_',
  'last_seen_',
  'series_marks_',
  'cw_dismissals_',
  'settings_',
  'pending_history_',
  'pending_library_dirty_',
  'pending_library_deletes_',
  'pending_simkl_writes_',
  'lastSync_',
  'kinzo.sync.lastSyncAt.',
  'kinzo.sync.revisionCursor.',
  'kinzo.library.lastSyncAt.',
  'kinzo.sync.deltaReady.',
  'settings_migration_auto_engine_v3_',
  'calendar_hidden_',
  'media_server_watch_queue_v1_',
  'media_server_alternates_v1_',
  'media_server_rejected_v1_',
  'simkl.libraryCache.',
  'pindle.libraryCache.',
];

const isUserScoped = (key: string) => FIXED_KEYS.includes(key) || PREFIXES.some((prefix) => key.startsWith(prefix));

/** What belongs to one profile names it last; long lists are kept in parts, whose numbers follow. */
const isOfProfile = (key: string, profileId: string) =>
  isUserScoped(key) && key.replace(/\/.*/, '').endsWith(profileId);

/** A guest who makes an account takes these along, besides all that is the guest profile's. */
const GUEST_KEYS = ['installedAddons', 'addonsListUpdatedAt'];

export function clearProfileStorage(storage: KeyValueStorage, profileId: string): void {
  for (const key of storage.getAllKeys()) if (isOfProfile(key, profileId)) storage.removeItem(key);
}

export function clearUserScopedStorage(storage: KeyValueStorage, keepGuestData = false): void {
  const isReportingOff = hasReportingOff(storage);
  const isKept = (key: string) => keepGuestData && (GUEST_KEYS.includes(key) || isOfProfile(key, GUEST_PROFILE_ID));
  for (const key of storage.getAllKeys()) if (isUserScoped(key) && !isKept(key)) storage.removeItem(key);
  // Whoever does not want this device to report errors need not say so again after the next sign-in.
  if (isReportingOff) storage.setJSON(settingsKey(null), { ...DEFAULT_SETTINGS, errorReportingEnabled: false });
}

/** Where no profile has chosen, it holds what was chosen before the last sign-out. */
function hasReportingOff(storage: KeyValueStorage): boolean {
  const choiceOf = (key: string) => asRecord(storage.getJSON(key)).errorReportingEnabled;
  const keys = storage.getAllKeys().filter((key) => key.startsWith('settings_'));
  const choices = keys.map(choiceOf).filter((choice) => choice !== undefined);
  return (choices.length > 0 ? choices : [choiceOf(settingsKey(null))]).includes(false);
}
