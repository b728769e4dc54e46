import { deleteDB, type IDBPDatabase, openDB, unwrap } from 'idb';
import { latestNumber, storeNumber } from './databaseNumbers';
import { isDiskFull } from './fullDisk';

export type StoredValue = string | boolean;

/**
 * Values are split into records with the keys [key, part]. Chromium passes records over 64 KB through a channel that
 * closes with the page, so a reload right after the write would lose them. Records of this many characters stay below
 * that size.
 */
const PART_LENGTH = 30_000;
const TABLE = 'values';
const NAME = 'kinzo-store';

type ReadValue = (key: string) => StoredValue | undefined;

interface Connection {
  /** Whether the database was just created: on the first start, or after the user has cleared the site's data. */
  isNew: boolean;
  /** Whether the browser has just created the database in place of a damaged one. */
  replacesDamaged: boolean;
  /**
   * Saves what `read` returns for `keys`; undefined removes the key. Survives the page closing right after the call.
   * Returns the keys that could not be saved, each with the error.
   */
  save(keys: string[], read: ReadValue): Promise<[key: string, reason: unknown][]>;
  close(): void;
}

export interface StoreDatabase {
  values: Map<string, StoredValue>;
  connection: Connection;
  /** Call this when the browser has closed the database: after a failed write, or if the user clears the site data. */
  reconnect(): Promise<Connection>;
}

/**
 * Opens the latest database. If that fails and `mayReplace` is set, creates a new one, unless the browser can open none
 * at all. The unreadable one is kept, and later starts ignore it. Rejects on a full disk.
 */
export async function openStoreDatabase(onClosed: () => void, mayReplace: boolean): Promise<StoreDatabase> {
  if (mayReplace) await assertCanOpenDatabases();
  const latest = await latestNumber(NAME, mayReplace);
  try {
    return await openNumbered(latest, onClosed);
  } catch (error) {
    if (!mayReplace || isDiskFull(error)) throw error;
    console.error(`[store] database ${latest} can't be read:`, error instanceof Error ? error.message : 'unknown');
    return openNumbered(latest + 1, onClosed);
  }
}

/** Rejects if the browser can open no database at all. None has this name, so nothing is deleted. */
export const assertCanOpenDatabases = () => deleteDB('kinzo-none');

async function openNumbered(number: number, onClosed: () => void): Promise<StoreDatabase> {
  const open = () => openDatabase(`${NAME}-${number}`, onClosed);
  const opened = await open();
  try {
    const values = await readAll(opened.database);
    storeNumber(NAME, number);
    return { values, connection: connectionOf(opened), reconnect: async () => connectionOf(await open()) };
  } catch (error) {
    opened.database.close();
    throw error;
  }
}

async function openDatabase(name: string, onClosed: () => void) {
  let isNew = false;
  let replacesDamaged = false;
  const database = await openDB(name, undefined, {
    upgrade(made, _from, _to, _transaction, event) {
      // Chromium deletes a damaged database by itself, and reports it only here.
      const { dataLoss, dataLossMessage } = event as { dataLoss?: string; dataLossMessage?: string };
      replacesDamaged = dataLoss === 'total';
      isNew = !replacesDamaged;
      if (replacesDamaged) console.error(`[store] what was saved is lost: ${dataLossMessage}`);
      made.createObjectStore(TABLE);
    },
    terminated: onClosed,
  });
  return { database, isNew, replacesDamaged };
}

const connectionOf = ({ database, isNew, replacesDamaged }: Awaited<ReturnType<typeof openDatabase>>): Connection => ({
  isNew,
  replacesDamaged,
  save: (keys, read) => save(database, keys, read),
  close: () => database.close(),
});

async function readAll(database: IDBPDatabase): Promise<Map<string, StoredValue>> {
  const table = database.transaction(TABLE).store;
  const [storedKeys, parts] = await Promise.all([table.getAllKeys(), table.getAll()]);
  const values = new Map<string, StoredValue>();
  storedKeys.forEach((storedKey, index) => {
    const [key, part] = storedKey as [string, number];
    values.set(key, part === 0 ? parts[index] : `${values.get(key)}${parts[index]}`);
  });
  return values;
}

async function save(database: IDBPDatabase, keys: string[], read: ReadValue): ReturnType<Connection['save']> {
  try {
    await write(database, keys, read);
    return [];
  } catch (error) {
    if (keys.length < 2) return keys.map((key) => [key, error]);
    // Tries each key alone, so that one value too large for the disk doesn't block the others. Returns `error` for all
    // keys that fail again: their new errors may only say that the browser has closed the database since.
    const refused = (await Promise.all(keys.map((key) => save(database, [key], read)))).flat();
    return refused.map(([key]) => [key, error]);
  }
}

function write(database: IDBPDatabase, keys: string[], read: ReadValue): Promise<void> {
  // Uses the native IndexedDB objects, since `idb` would create a promise for each of the many requests.
  const transaction = unwrap(database).transaction(TABLE, 'readwrite');
  const table = transaction.objectStore(TABLE);
  for (const key of keys) {
    const value = read(key);
    let part = 0;
    if (typeof value === 'boolean') table.put(value, [key, part++]);
    else if (value !== undefined) {
      do table.put(value.slice(part * PART_LENGTH, (part + 1) * PART_LENGTH), [key, part++]);
      while (part * PART_LENGTH < value.length);
    }
    // Deletes the remaining parts of a longer previous value. IndexedDB sorts `[]` after all part numbers.
    table.delete(IDBKeyRange.bound([key, part], [key, []]));
  }
  return new Promise<void>((resolve, reject) => {
    const settle = ({ type }: Event) => {
      transaction.db.removeEventListener('close', settle);
      if (type === 'complete') resolve();
      else reject(transaction.error);
    };
    transaction.oncomplete = settle;
    transaction.onabort = settle;
    // If Chromium closes the database during a commit, as on a full disk, the transaction itself gets no event.
    transaction.db.addEventListener('close', settle);
    transaction.commit();
  });
}
