import { type IDBPDatabase, openDB } from 'idb';
import { latestNumber, storeNumber } from './databaseNumbers';
import { isDiskFull, isStorageBlocked, retryUntilSaved } from './fullDisk';
import { assertCanOpenDatabases } from './storeDatabase';

const NAME = 'kinzo-secrets';
/** Another program that has locked the database usually releases it sooner. */
const UNREADABLE_TIMEOUT_MS = 60_000;

/**
 * Stores small secrets, encrypted. A secret that can't be written yet stays in memory until it can. If the browser refuses
 * to store it, it stays in memory until the page closes. Reads reject while the database is unreadable. After a minute the
 * secret counts as missing, so that the user can sign in again, but stays stored.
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
  /** Undefined if it couldn't be stored, because of `keyError`. */
  key: CryptoKey | undefined;
  keyError?: unknown;
}

async function openSafe(number: number, onLost: () => void): Promise<Safe> {
  const database = await openDB(number === 1 ? NAME : `${NAME}-${number}`, 1, {
    upgrade(made) {
      made.createObjectStore('keys');
      made.createObjectStore('secrets');
    },
    terminated: onLost,
  });
  const stored: CryptoKey | undefined = await database.get('keys', 'own');
  if (stored) return { database, key: stored };
  // Not extractable: the page can use the key, but can't read it.
  const made = await crypto.subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, ['encrypt', 'decrypt']);
  let keyError: unknown;
  await database.add('keys', made, 'own').catch((error) => (keyError = error));
  // If another tab has added a key first, that one is used.
  return { database, key: await database.get('keys', 'own'), keyError };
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

/**
 * If the latest database can't be written, a new one is created. Each secret is read from the latest database that has
 * it, where null stands for a removed one.
 */
function createBrowserSecureStore(): SecureStore {
  const safes = new Map<number, Promise<Safe>>();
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
  /** Number of the latest database. */
  let latest: number | undefined;

  /** Runs tasks one after the other, so that the last of two quick writes wins. */
  function enqueue<Result>(task: () => Promise<Result>): Promise<Result> {
    const result = last.then(task);
    last = result.catch(() => {});
    return result;
  }

  async function withSafe<Result>(number: number, task: (safe: Safe) => Promise<Result>): Promise<Result> {
    const attempt = async () => {
      const safe = safes.get(number) ?? openSafe(number, () => safes.delete(number));
      safes.set(number, safe);
      try {
        return await task(await safe);
      } catch (error) {
        safes.delete(number);
        throw error;
      }
    };
    // Retries on a new connection, since the browser may have closed the old one after a failed write.
    return attempt().catch(attempt);
  }

  async function read(name: string): Promise<string | null> {
    latest ??= await latestNumber(NAME, true);
    for (let number = latest; number > 0; number--) {
      const stored = await withSafe(number, async ({ database, key }) => {
        const sealed: Sealed | null | undefined = await database.get('secrets', name);
        if (!sealed) return sealed;
        // If the key is missing or no longer fits, the secret is lost for good, so it counts as missing.
        const text = await crypto.subtle.decrypt(cipher(name, sealed.iv), key!, sealed.text).catch(() => null);
        return text && new TextDecoder().decode(text);
      });
      if (stored !== undefined) return stored;
    }
    return null;
  }

  /** Returns null if the secret has been unreadable for a minute. Until then, throws `error`. */
  async function giveUp(name: string, error: unknown): Promise<null> {
    if (isDiskFull(error)) throw error;
    // While no database can be opened, the fault isn't in this one.
    await assertCanOpenDatabases();
    const since = unreadableSince.get(name) ?? performance.now();
    unreadableSince.set(name, since);
    if (performance.now() - since < UNREADABLE_TIMEOUT_MS) throw error;
    console.error("[store] a secret can't be read:", error instanceof Error ? error.message : 'unknown');
    return null;
  }

  const write = (number: number, name: string, value: string | null) =>
    withSafe(number, async ({ database, key, keyError }) => {
      if (!key) throw keyError;
      const sealed = value === null ? null : await seal(name, value, key);
      // By default the write may reach the disk half a minute later. A power cut would then restore an old token, which
      // ends the session.
      const { store, done } = database.transaction('secrets', 'readwrite', { durability: 'strict' });
      await Promise.all([store.put(sealed, name), done]);
    });

  async function save(name: string): Promise<void> {
    const value = values.get(name);
    if (value === undefined || !unsaved.has(name)) return;
    await enqueue(async () => {
      latest ??= await latestNumber(NAME, true);
      try {
        await write(latest, name, value);
      } catch (error) {
        if (isDiskFull(error)) throw error;
        await write(latest + 1, name, value);
        latest += 1;
        storeNumber(NAME, latest);
      }
    });
    if (values.get(name) === value) unsaved.delete(name);
  }

  async function set(name: string, value: string | null): Promise<void> {
    values.set(name, value);
    unsaved.add(name);
    await save(name).catch((error) => {
      if (isStorageBlocked(error)) return;
      retry ??= retryUntilSaved(async () => {
        for (const waiting of [...unsaved.keys()]) await save(waiting);
      }).finally(() => (retry = null));
    });
  }

  return {
    async get(name) {
      const held = values.get(name);
      if (held !== undefined) return held;
      const stored = await enqueue(() => read(name)).catch((error) => giveUp(name, error));
      unreadableSince.delete(name);
      // The secret may have been written during the read.
      if (!values.has(name)) values.set(name, stored);
      return stored;
    },
    set,
    remove: (name) => set(name, null),
    async saveAgain() {
      await Promise.allSettled([...values].map(([name, value]) => set(name, value)));
    },
  };
}

export let secureStore: SecureStore =
  typeof indexedDB === 'undefined' ? createMemorySecureStore() : createBrowserSecureStore();

/** Leaves the stored secrets as they are in this run. Must be called before the app's first module is imported. */
export function keepSecretsInMemory(): void {
  secureStore = createMemorySecureStore();
}
