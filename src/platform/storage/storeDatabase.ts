import { type IDBPDatabase, openDB, unwrap } from 'idb';
import { isDiskFull } from './fullDisk';

export type StoredValue = string | boolean;

/**
 * Each value lies in the table as [key, part]. A record over 64 KB would be handed over through a side channel that
 * ends with the page, and a reload right after the write would lose it; records of this many characters never are.
 */
const PART_LENGTH = 30_000;
const TABLE = 'values';

type ReadValue = (key: string) => StoredValue | undefined;

interface Connection {
  /** Nothing was kept before, or the user has cleared it. */
  isNew: boolean;
  /**
   * Saves what `read` answers for these keys; undefined removes one. The page may end in the very next moment.
   * Answers the keys that the browser refused, each with its reason.
   */
  save(keys: string[], read: ReadValue): Promise<[key: string, reason: unknown][]>;
  close(): void;
}

export interface StoreDatabase {
  values: Map<string, StoredValue>;
  connection: Connection;
  /** The browser closes a connection on its own: when a write fails, and when the user clears the site's data. */
  reconnect(): Promise<Connection>;
}

/**
 * Opens the database, or a new one when it can't be read. The unreadable one is left as it lies, and later starts pass
 * it by. Fails when the disk is full, and when the browser lets the page keep nothing.
 */
export async function openStoreDatabase(onClosed: () => void): Promise<StoreDatabase> {
  const databases = await listDatabases();
  const numbers = databases.map(({ name }) => Number(/^kinzo-store-(\d+)$/.exec(name ?? '')?.[1] ?? 1));
  const latest = Math.max(1, ...numbers);
  let failure: unknown;
  // The second try is for a failure of the moment.
  for (const number of [latest, latest, latest + 1]) {
    const open = () => openDatabase(`kinzo-store-${number}`, onClosed);
    let opened: Awaited<ReturnType<typeof open>> | undefined;
    try {
      opened = await open();
      return {
        values: await readAll(opened.database),
        connection: connectionOf(opened),
        reconnect: async () => connectionOf(await open()),
      };
    } catch (error) {
      opened?.database.close();
      if (isDiskFull(error)) throw error;
      failure = error;
      console.error(`[store] database ${number} can't be read:`, error instanceof Error ? error.message : 'unknown');
    }
  }
  throw failure;
}

/** In Chromium this fails on damaged files, which opening a database then mends. */
const listDatabases = () =>
  indexedDB.databases().catch((error): IDBDatabaseInfo[] => {
    if (isDiskFull(error)) throw error;
    return [];
  });

async function openDatabase(name: string, onClosed: () => void) {
  let isNew = false;
  const database = await openDB(name, undefined, {
    upgrade(made, _from, _to, _transaction, event) {
      isNew = true;
      // Chromium throws a damaged database away by itself, and this is where it says so.
      const { dataLoss, dataLossMessage } = event as { dataLoss?: string; dataLossMessage?: string };
      if (dataLoss === 'total') console.error(`[store] what was saved is lost: ${dataLossMessage}`);
      made.createObjectStore(TABLE);
    },
    terminated: onClosed,
  });
  return { database, isNew };
}

const connectionOf = ({ database, isNew }: Awaited<ReturnType<typeof openDatabase>>): Connection => ({
  isNew,
  save: (keys, read) => save(database, keys, read),
  close: () => database.close(),
});

async function readAll(database: IDBPDatabase): Promise<Map<string, StoredValue>> {
  const table = database.transaction(TABLE).store;
  const [places, parts] = await Promise.all([table.getAllKeys(), table.getAll()]);
  const values = new Map<string, StoredValue>();
  places.forEach((place, index) => {
    const [key, part] = place as [string, number];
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
    // One value too large for the disk must not take the others with it. Where the first failure has closed the connection,
    // the next ones tell no more than that.
    const refused = (await Promise.all(keys.map((key) => save(database, [key], read)))).flat();
    return refused.map(([key]) => [key, error]);
  }
}

function write(database: IDBPDatabase, keys: string[], read: ReadValue): Promise<void> {
  // The browser's own objects: a promise for each of the many requests would only cost.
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
    // What a longer value before this one has left. Lists sort behind numbers.
    table.delete(IDBKeyRange.bound([key, part], [key, []]));
  }
  const done = new Promise<void>((resolve, reject) => {
    transaction.oncomplete = () => resolve();
    transaction.onabort = () => reject(transaction.error);
  });
  transaction.commit();
  return done;
}
