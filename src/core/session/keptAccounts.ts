import { API_BASE_URL, isOnThisComputer } from '#/core/constants';
import { SECRET_INDEX_KEY } from '#/core/servers/mediaServerSecrets';
import { type KeyValueStorage, storage } from '#/core/storage';
import { type SecureStore, secureStore } from '#/platform/storage/secureStore';
import { readUser, USER_KEY } from './authService';
import { keepKidLimits, passOnKidLimits } from './endedKidSession';
import { GUEST_SESSION_KEYS } from './guestSession';
import { REFRESH_TOKEN_KEY, SESSION_BACKEND_KEY, UNKNOWN_TO_KEY } from './tokenStore';
import { clearUserScopedStorage, hasUnsentOfOthers, isUserScoped } from './userScopedKeys';

const SESSION_KEYS: readonly string[] = [
  USER_KEY,
  SESSION_BACKEND_KEY,
  UNKNOWN_TO_KEY,
  SECRET_INDEX_KEY,
  ...GUEST_SESSION_KEYS,
];
/** In the place of a backend's address, for what a guest has gathered. */
const GUEST = 'guest';
const placeOf = (name: string) => `kept ${name} `;
const KEPT_USER = new RegExp(`^${placeOf('(\\S+)')}${USER_KEY}$`);

/**
 * Kinzo can be started with the address of another backend, which does not know who is signed in here. All that is theirs is
 * then kept under the address of their own backend, and is there again when Kinzo is started with that one. What a guest
 * gathers meanwhile is kept as well, for the next time that nobody is signed in.
 */
export function createKeptAccounts(storage: KeyValueStorage, secureStore: SecureStore, baseURL: string) {
  const readPresentUser = () => readUser(storage.getJSON(USER_KEY));
  const keysAt = (name: string) => storage.getAllKeys().filter((key) => key.startsWith(placeOf(name)));

  /** Cut short, it leaves some of it twice, and the next start does it again. */
  async function putAside(name: string): Promise<void> {
    const place = placeOf(name);
    const token = await secureStore.get(REFRESH_TOKEN_KEY);
    if (token) await secureStore.set(place + REFRESH_TOKEN_KEY, token);
    const keys = storage.getAllKeys().filter((key) => isUserScoped(key) || SESSION_KEYS.includes(key));
    for (const key of keys) storage.setItem(place + key, storage.getItem(key) ?? '');
    clearUserScopedStorage(storage);
    for (const key of SESSION_KEYS) storage.removeItem(key);
    await secureStore.remove(REFRESH_TOKEN_KEY);
  }

  async function bringBack(name: string): Promise<void> {
    const place = placeOf(name);
    const token = await secureStore.get(place + REFRESH_TOKEN_KEY);
    if (token) await secureStore.set(REFRESH_TOKEN_KEY, token);
    for (const key of keysAt(name)) {
      storage.setItem(key.slice(place.length), storage.getItem(key) ?? '');
      storage.removeItem(key);
    }
    await secureStore.remove(place + REFRESH_TOKEN_KEY);
  }

  const backends = () => storage.getAllKeys().flatMap((key) => KEPT_USER.exec(key)?.[1] ?? []);
  const isKept = (name: string) => keysAt(name).length > 0;
  /** This computer's own backend has another port when the usual one is taken. */
  const mayBeOwn = (backend: string) =>
    isOnThisComputer(backend) &&
    isOnThisComputer(baseURL) &&
    storage.getItem(placeOf(backend) + UNKNOWN_TO_KEY) !== baseURL;

  let hasFailed = false;

  return {
    /** For a user who has turned out to be another backend's. Fails where it would be one start after the other. */
    async restart(restartApp: () => void): Promise<never> {
      if (hasFailed) throw new Error('What another backend’s user has here could not be put aside');
      restartApp();
      return new Promise(() => {});
    },

    /** Puts in place what belongs to this start. To be called before any part of the app reads what is stored. */
    async takeUp(): Promise<void> {
      const user = readPresentUser();
      const backend = storage.getItem(SESSION_BACKEND_KEY) ?? baseURL;
      if (user && backend === baseURL) return;
      // Until the backend has said that it does not know them, it may be their own at another address.
      const isUnknown = user !== null && storage.getItem(UNKNOWN_TO_KEY) === baseURL;
      const isGuest = storage.getItem(GUEST_SESSION_KEYS[0]) !== null;
      // A session may also have ended before all was sent, and that waits here for its user.
      const isTaken = user || isGuest || hasUnsentOfOthers(storage);
      if (isTaken && !isUnknown && !isKept(baseURL)) return;
      const next = [baseURL, ...backends().filter(mayBeOwn), GUEST].find(isKept);
      if (!user && !next) return;
      if (user) keepKidLimits(storage, user.id);
      try {
        if (user || next !== GUEST) await putAside(user ? backend : GUEST);
        if (next) await bringBack(next);
      } catch {
        console.warn('[Auth] What another backend’s user has here could not be put aside; will retry on next launch');
        hasFailed = true;
      }
      const nextUser = readPresentUser();
      if (nextUser) passOnKidLimits(storage, nextUser.id);
    },

    /** Those of other backends who are signed in when Kinzo is started with their address. */
    list: () =>
      backends().map((backend) => ({
        email: readUser(storage.getJSON(placeOf(backend) + USER_KEY))?.email ?? '',
        backend,
        isHere: isOnThisComputer(backend),
      })),
  };
}

export const keptAccounts = createKeptAccounts(storage, secureStore, API_BASE_URL);
