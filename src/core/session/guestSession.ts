import { wipeProfileMediaServerSecrets } from '#/core/servers/mediaServerSecrets';
import { settingsKey } from '#/core/settings/storedSettings';
import { type KeyValueStorage, storage } from '#/core/storage';
import { readStoredRows } from '#/core/storedRows';
import { asRecord, type Fields, recordsIn } from '#/core/values/records';
import { GUEST_PROFILE_ID } from './guestProfile';
import { clearProfileStorage } from './userScopedKeys';

const GUEST_MODE_KEY = 'guestMode';
const PENDING_ADOPTION_KEY = 'guest.pendingAdoption';
const OWN_ACCOUNT_KEY = 'guest.ownAccount';

export const guestLibraryKey = `library_${GUEST_PROFILE_ID}`;
export const guestHistoryKey = `history_${GUEST_PROFILE_ID}`;
const guestDownloadsKey = `downloads_${GUEST_PROFILE_ID}`;

/** Guest mode, and the data that the guest has gathered. */
export function createGuestSession(
  storage: KeyValueStorage,
  wipeMediaServerSecrets = async (_profileId: string) => {},
) {
  const isAdoptionPending = () => storage.getItem(PENDING_ADOPTION_KEY) === '1';
  return {
    isGuest: () => storage.getItem(GUEST_MODE_KEY) === '1',
    enter() {
      storage.setItem(GUEST_MODE_KEY, '1');
      storage.removeItem(PENDING_ADOPTION_KEY);
    },
    exit: () => storage.removeItem(GUEST_MODE_KEY),
    /** Remembers that the guest created the account with this address. */
    noteOwnAccount: (email: string) => storage.setItem(OWN_ACCOUNT_KEY, email.toLowerCase()),
    /** Whether the guest created the account with this address. Signing in to it then adopts the guest's data. */
    isOwnAccount: (email: string) => storage.getItem(OWN_ACCOUNT_KEY) === email.toLowerCase(),
    /** The guest's data stays until the new account's first profile has adopted it. */
    markPendingAdoption: () => storage.setItem(PENDING_ADOPTION_KEY, '1'),
    isAdoptionPending,
    consumePendingAdoption(): boolean {
      const isPending = isAdoptionPending();
      if (isPending) storage.removeItem(PENDING_ADOPTION_KEY);
      return isPending;
    },
    /** Whether signing in to an account would delete anything the guest has added. */
    hasGathered(): boolean {
      const isOwn = ({ manifest }: Fields) => !asRecord(manifest).seededAs;
      return (
        recordsIn(storage.getJSON('installedAddons')).some(isOwn) ||
        recordsIn(asRecord(storage.getJSON(settingsKey(GUEST_PROFILE_ID))).mediaServers).length > 0 ||
        [guestLibraryKey, guestHistoryKey].some((list) => readStoredRows(storage, list).length > 0)
      );
    },
    /** Whether the guest has downloads. Unlike the guest's other data, they stay on the device for the next guest. */
    hasDownloads: () => recordsIn(storage.getJSON(guestDownloadsKey)).length > 0,
    clearData() {
      clearProfileStorage(storage, GUEST_PROFILE_ID);
      for (const key of [PENDING_ADOPTION_KEY, OWN_ACCOUNT_KEY]) storage.removeItem(key);
      void wipeMediaServerSecrets(GUEST_PROFILE_ID);
    },
  };
}

export type GuestSession = ReturnType<typeof createGuestSession>;

export const guestSession = createGuestSession(storage, wipeProfileMediaServerSecrets);
