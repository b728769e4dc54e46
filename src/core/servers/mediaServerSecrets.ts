import { type KeyValueStorage, storage } from '#/core/storage';
import { type SecureStore, secureStore } from '#/platform/storage/secureStore';
import { createListeners } from '#/platform/subscription';

/** Credentials of a media server's user. They never leave the device. */
export interface MediaServerSecret {
  token: string;
  userId: string;
  deviceId: string;
}

const KEY_PREFIX = 'kz_ms_';
const SECRET_INDEX_KEY = 'media_server_secret_index_v1';
const REJECTED_PREFIX = 'media_server_rejected_v1_';

const safePart = (text: string) => text.replace(/[^A-Za-z\d._-]/g, '_').slice(0, 80);

const secretKey = (profileId: string | null | undefined, entryId: string) =>
  `${KEY_PREFIX}${safePart(profileId || 'guest')}_${safePart(entryId)}`;

function readSecret(text: string | null): MediaServerSecret | null {
  const { token, userId, deviceId } = JSON.parse(text ?? '{}') as Partial<MediaServerSecret>;
  return token && userId && deviceId ? { token, userId, deviceId } : null;
}

/**
 * The credentials of the linked media servers, by profile and server. The secure store can't list its keys, so an
 * index of them is stored separately. A wipe needs it to find all credentials.
 */
export function createMediaServerSecrets(secure: SecureStore, store: KeyValueStorage) {
  const cache = new Map<string, MediaServerSecret | null>();
  const wiped = createListeners('MediaServers');

  const readIndex = (): string[] => {
    const index = store.getJSON(SECRET_INDEX_KEY);
    return Array.isArray(index) ? index.filter((key): key is string => typeof key === 'string') : [];
  };
  const writeIndex = (keys: readonly string[]) => store.setJSON(SECRET_INDEX_KEY, [...new Set(keys)]);
  /** Caches null instead of deleting the entry, so that reads in progress also return null. */
  const forget = (keys: readonly string[]) => {
    for (const key of keys) cache.set(key, null);
  };
  const removeFromStore = (key: string) => secure.remove(key).catch(() => {});

  return {
    async get(profileId: string | null | undefined, entryId: string): Promise<MediaServerSecret | null> {
      const key = secretKey(profileId, entryId);
      if (!cache.has(key)) {
        try {
          const secret = readSecret(await secure.get(key));
          // Doesn't overwrite a newer entry: the credentials may have been written or removed meanwhile.
          if (!cache.has(key)) cache.set(key, secret);
        } catch {
          // Unreadable credentials count as missing, but only now: the next read may succeed.
        }
      }
      return cache.get(key) ?? null;
    },

    /** Rejects if `secure.set` does, so not on a full disk. Even then, `wasRejected` returns false from now on. */
    async set(profileId: string | null | undefined, entryId: string, secret: MediaServerSecret): Promise<void> {
      const key = secretKey(profileId, entryId);
      store.removeItem(REJECTED_PREFIX + key);
      await secure.set(key, JSON.stringify(secret));
      cache.set(key, secret);
      writeIndex([...readIndex(), key]);
    },

    /** `rejected` means that the server no longer accepts the credentials. */
    async remove(profileId: string | null | undefined, entryId: string, rejected = false): Promise<void> {
      const key = secretKey(profileId, entryId);
      if (rejected) store.setItem(REJECTED_PREFIX + key, '1');
      else store.removeItem(REJECTED_PREFIX + key);
      cache.set(key, null);
      await removeFromStore(key);
      writeIndex(readIndex().filter((other) => other !== key));
    },

    wasRejected: (profileId: string | null | undefined, entryId: string): boolean =>
      store.getItem(REJECTED_PREFIX + secretKey(profileId, entryId)) === '1',

    async wipeAll(): Promise<void> {
      const keys = readIndex();
      cache.clear();
      forget(keys);
      wiped.emit();
      await Promise.all(keys.map(removeFromStore));
      // Keeps credentials that were written meanwhile, since they belong to the next user.
      writeIndex(readIndex().filter((key) => !keys.includes(key)));
    },

    async wipeProfile(profileId: string): Promise<void> {
      const prefix = `${KEY_PREFIX}${safePart(profileId)}_`;
      const keys = readIndex().filter((key) => key.startsWith(prefix));
      forget(keys);
      await Promise.all(keys.map(removeFromStore));
      writeIndex(readIndex().filter((key) => !keys.includes(key)));
    },

    /** Emits when all credentials are deleted. Signed-in clients and cached addresses must then be dropped too. */
    onWiped: wiped.add,
  };
}

export const mediaServerSecrets = createMediaServerSecrets(secureStore, storage);

export const wipeAllMediaServerSecrets = mediaServerSecrets.wipeAll;
export const wipeProfileMediaServerSecrets = mediaServerSecrets.wipeProfile;
