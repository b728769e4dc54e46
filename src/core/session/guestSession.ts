import { settingsKey } from '#/core/settings/storedSettings';
import { type KeyValueStorage, keyValueStorage } from '#/core/storage';
import { readStoredRows, removeStoredRows } from '#/core/storedRows';
import { asRecord, type Fields, recordsIn } from '#/core/values/records';
import { GUEST_PROFILE_ID } from './guestProfile';

const GUEST_MODE_KEY = 'guestMode';
const PENDING_ADOPTION_KEY = 'guest.pendingAdoption';

export const guestLibraryKey = `library_${GUEST_PROFILE_ID}`;
export const guestHistoryKey = `history_${GUEST_PROFILE_ID}`;
/** What a guest has watched, and the titles taken off "continue watching". */
export const GUEST_MARK_KEYS = ['watched_index_', 'last_seen_', 'cw_dismissals_'].map(
  (list) => list + GUEST_PROFILE_ID,
);

/** Whether the app is used without an account, and what was gathered that way. */
export function createGuestSession(storage: KeyValueStorage) {
  return {
    isGuest: () => storage.getItem(GUEST_MODE_KEY) === '1',
    enter: () => storage.setItem(GUEST_MODE_KEY, '1'),
    exit: () => storage.removeItem(GUEST_MODE_KEY),
    /** The new account's first profile is to take over what the guest had. */
    markPendingAdoption: () => storage.setItem(PENDING_ADOPTION_KEY, '1'),
    consumePendingAdoption(): boolean {
      const isPending = storage.getItem(PENDING_ADOPTION_KEY) === '1';
      if (isPending) storage.removeItem(PENDING_ADOPTION_KEY);
      return isPending;
    },
    /** Whether signing in to an account would cost them anything. */
    hasGathered(): boolean {
      const isOwn = ({ manifest }: Fields) => !asRecord(manifest).seededAs;
      return (
        recordsIn(storage.getJSON('installedAddons')).some(isOwn) ||
        recordsIn(asRecord(storage.getJSON(settingsKey(GUEST_PROFILE_ID))).mediaServers).length > 0 ||
        [guestLibraryKey, guestHistoryKey].some((list) => readStoredRows(storage, list).length > 0)
      );
    },
    clearData() {
      for (const list of [guestLibraryKey, guestHistoryKey]) removeStoredRows(storage, list);
      for (const key of [...GUEST_MARK_KEYS, PENDING_ADOPTION_KEY]) storage.removeItem(key);
    },
  };
}

export type GuestSession = ReturnType<typeof createGuestSession>;

export const guestSession = createGuestSession(keyValueStorage);
