import { GUEST_PROFILE_ID } from './guestProfile';
import { type KeyValueStorage, keyValueStorage } from './storage';

const GUEST_MODE_KEY = 'guestMode';
const PENDING_ADOPTION_KEY = 'guest.pendingAdoption';

export const guestLibraryKey = `library_${GUEST_PROFILE_ID}`;
export const guestHistoryKey = `history_${GUEST_PROFILE_ID}`;

/** Whether the app is used without an account, and what was gathered that way. */
export function createGuestSession(storage: KeyValueStorage) {
  const readList = <Item>(key: string): Item[] => {
    const list = storage.getJSON(key);
    return Array.isArray(list) ? list : [];
  };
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
    readLibrary: <Item = unknown>() => readList<Item>(guestLibraryKey),
    readHistory: <Item = unknown>() => readList<Item>(guestHistoryKey),
    clearData() {
      for (const key of [guestLibraryKey, guestHistoryKey, PENDING_ADOPTION_KEY]) storage.removeItem(key);
    },
  };
}

export type GuestSession = ReturnType<typeof createGuestSession>;

export const guestSession = createGuestSession(keyValueStorage);
