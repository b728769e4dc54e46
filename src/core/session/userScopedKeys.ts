import type { KeyValueStorage } from '#/core/storage';
import { storedPartsPrefix } from '#/core/storedRows';
import { guestHistoryKey, guestLibraryKey } from './guestSession';

/** What belongs to the signed-in user. Everything else stays with the device, caches and the language among it. */
const FIXED_KEYS = [
  'activeProfileId',
  'activeProfileIsKid',
  'profiles',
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
];

/** A guest who makes an account takes these along. */
const GUEST_KEYS = ['installedAddons', 'addonsListUpdatedAt'];
const GUEST_LISTS = [guestLibraryKey, guestHistoryKey].map(storedPartsPrefix);

export function clearUserScopedStorage(storage: KeyValueStorage, keepGuestData = false): void {
  const isKept = (key: string) =>
    keepGuestData && (GUEST_KEYS.includes(key) || GUEST_LISTS.some((list) => key.startsWith(list)));
  for (const key of storage.getAllKeys()) {
    const isUserScoped = FIXED_KEYS.includes(key) || PREFIXES.some((prefix) => key.startsWith(prefix));
    if (isUserScoped && !isKept(key)) storage.removeItem(key);
  }
}
