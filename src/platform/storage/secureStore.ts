import { deleteDB, type IDBPDatabase, openDB } from 'idb';
import { isDiskFull, retryUntilSaved } from './fullDisk';
import { assertCanOpenDatabases } from './storeDatabase';

const DATABASE = 'kinzo-secrets';
/** A database that can't be read for this long is damaged. Until then, another program may have locked it. */
const DAMAGED_AFTER_MS = 60_000;

/**
 * Stores small secrets, encrypted. On a full disk, a new secret stays in memory until it can be written. If the browser
 * allows no storage, it stays in memory until the page closes. All other failures reject, but a database that can't be
 * read for a minute is replaced, and its secrets then count as missing.
 */
export interface SecureStore {
  get(key: string): Promise<string | null>;
  set(key: string, value: string): Promise<void>;
  remove(key: string): Promise<void>;
  /** Writes all secrets again that were read or written before. Call this when the browser has deleted them. */
  saveAgain(): Promise<void>;
}

export function createMemorySecureStore(): SecureStore {
  const values = new Map<string, string>();
  return {
    get: async (key) => values.get(key) ?? null,
    set: async (key, value) => void values.set(key, value),
    remove: async (key) => void values.delete(key),
    saveAgain: async () => {},
  };
}

interface Sealed {
  iv: Uint8Array<ArrayBuffer>;
  text: ArrayBuffer;
}

interface Safe {
  database: IDBPDatabase;
  key: CryptoKey;
}

async function openSafe(onLost: () => void): Promise<Safe> {
  const database = await openDB(DATABASE, 1, {
    upgrade(made) {
      made.createObjectStore('keys');
      made.createObjectStore('secrets');
    },
    terminated: onLost,
    // Otherwise the open connection would block `deleteDB`.
    blocking: (_current, _next, event) => (event.target as IDBDatabase).close(),
  });
  const stored: CryptoKey | undefined = await database.get('keys', 'own');
  if (stored) return { database, key: stored };
  // Not extractable: the page can use the key, but can't read it.
  const made = await crypto.subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, ['encrypt', 'decrypt']);
  // If another tab has added a key first, that one is used.
  await database.add('keys', made, 'own').catch(() => {});
  return { database, key: await database.get('keys', 'own') };
}

/** Binds a secret to its name: stored under another name, it can't be decrypted. */
const cipher = (name: string, iv: Uint8Array<ArrayBuffer>) => ({
  name: 'AES-GCM',
  iv,
  additionalData: new TextEncoder().encode(name),
});

async function seal(name: string, value: string, key: CryptoKey): Promise<Sealed> {
  const iv = crypto.getRandomValues(new Uint8Array(12));
  return { iv, text: await crypto.subtle.encrypt(cipher(name, iv), key, new TextEncoder().encode(value)) };
}

function createBrowserSecureStore(): SecureStore {
  let opening: Promise<Safe> | null = null;
  let last: Promise<unknown> = Promise.resolve();
  /**
   * Cache of everything read or written, since on a full disk reads fail too. null means that there is no such secret.
   */
  const values = new Map<string, string | null>();
  /** Names of the secrets that are not written yet. */
  const unsaved = new Set<string>();
  /** When each secret that can't be read was first tried. */
  const unreadableSince = new Map<string, number>();
  let retry: Promise<void> | null = null;

  /**
   * Runs tasks one after the other, so that the last of two quick writes wins. If a task fails, `recover` may return a
   * result in its place.
   */
  function enqueue<Result>(
    task: (safe: Safe) => Promise<Result>,
    recover?: (error: unknown) => Promise<Result>,
  ): Promise<Result> {
    const attempt = async () => {
      opening ??= openSafe(() => (opening = null));
      return task(await opening);
    };
    const result = last
      .then(attempt)
      .catch(() => {
        // Retries on a new connection, since the browser may have closed the old one after a failed write.
        opening = null;
        return attempt();
      })
      .catch(recover);
    last = result.catch(() => (opening = null));
    return result;
  }

  /** Deletes a damaged database, and returns null since its secrets are lost. Throws `error` if it may be intact. */
  async function replaceDamaged(name: string, error: unknown): Promise<null> {
    if (isDiskFull(error)) throw error;
    // While no database can be opened, the fault isn't in this one.
    await assertCanOpenDatabases();
    const since = unreadableSince.get(name) ?? performance.now();
    unreadableSince.set(name, since);
    if (performance.now() - since < DAMAGED_AFTER_MS) throw error;
    console.error('[store] the secrets are lost:', error instanceof Error ? error.message : 'unknown');
    await deleteDB(DATABASE).catch(() => {});
    return null;
  }

  const canStore = () => enqueue(async () => true).catch(() => false);

  async function save(name: string): Promise<void> {
    const value = values.get(name);
    if (value === undefined || !unsaved.has(name)) return;
    await enqueue(async ({ database, key }) => {
      const sealed = value === null ? null : await seal(name, value, key);
      // By default the write may reach the disk half a minute later. A power cut would then restore an old token, which
      // ends the session.
      const { store, done } = database.transaction('secrets', 'readwrite', { durability: 'strict' });
      await Promise.all([sealed ? store.put(sealed, name) : store.delete(name), done]);
    });
    if (values.get(name) === value) unsaved.delete(name);
  }

  async function set(name: string, value: string | null): Promise<void> {
    values.set(name, value);
    unsaved.add(name);
    try {
      await save(name);
    } catch (error) {
      if (isDiskFull(error)) {
        retry ??= retryUntilSaved(async () => {
          for (const waiting of [...unsaved.keys()]) await save(waiting);
        }).finally(() => (retry = null));
      } else if (await canStore()) {
        if (values.get(name) === value) {
          values.delete(name);
          unsaved.delete(name);
        }
        throw error;
      }
    }
  }

  return {
    async get(name) {
      const held = values.get(name);
      if (held !== undefined) return held;
      const read = await enqueue(
        async ({ database, key }) => {
          const sealed: Sealed | undefined = await database.get('secrets', name);
          // If the key no longer fits, the secret is lost for good, so it counts as missing.
          const text =
            sealed && (await crypto.subtle.decrypt(cipher(name, sealed.iv), key, sealed.text).catch(() => null));
          return text ? new TextDecoder().decode(text) : null;
        },
        (error) => replaceDamaged(name, error),
      );
      unreadableSince.delete(name);
      // The secret may have been written during the read.
      if (!values.has(name)) values.set(name, read);
      return read;
    },
    set,
    remove: (name) => set(name, null),
    async saveAgain() {
      await Promise.allSettled([...values].map(([name, value]) => set(name, value)));
    },
  };
}

export const secureStore: SecureStore =
  typeof indexedDB === 'undefined' ? createMemorySecureStore() : createBrowserSecureStore();
