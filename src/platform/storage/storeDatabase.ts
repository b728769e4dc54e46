import { type IDBPDatabase, openDB, unwrap } from 'idb';

export type StoredValue = string | boolean;

/**
 * Each value lies in the table as [key, part]. A record over 64 KB would be handed over through a side channel that
 * ends with the page, and a reload right after the write would lose it; records of this many characters never are.
 */
const PART_LENGTH = 30_000;
const TABLE = 'values';

type ReadValue = (key: string) => StoredValue | undefined;

interface StoreDatabase {
  values: Map<string, StoredValue>;
  /** Saves what `read` answers for these keys; undefined removes one. The page may end in the very next moment. */
  save(keys: string[], read: ReadValue): void;
}

interface Events {
  /** Another page waits for the database. It is closed, and the other page goes on, as soon as this returns. */
  onWanted(): void;
  /** The browser closed the database on its own, as it does when the user clears the site's data. */
  onLost(): void;
}

/**
 * Opens the database, or a new one when it can't be read. The unreadable one is left as it lies, and later starts pass
 * it by. Fails when the browser lets the page keep nothing.
 */
export async function openStoreDatabase(events: Events): Promise<StoreDatabase> {
  const known = await listDatabases();
  const numbers = known.map(({ name }) => Number(/^kinzo-store-(\d+)$/.exec(name ?? '')?.[1] ?? 1));
  const latest = Math.max(1, ...numbers);
  let failure: unknown;
  // The second try is for a failure of the moment.
  for (const number of [latest, latest, latest + 1]) {
    let database: IDBPDatabase | undefined;
    try {
      const opened = await openAlone(`kinzo-store-${number}`, known, events);
      database = opened;
      return { values: await readAll(opened), save: (keys, read) => save(opened, keys, read) };
    } catch (error) {
      database?.close();
      failure = error;
      console.error(`[store] database ${number} can't be read:`, error instanceof Error ? error.message : 'unknown');
    }
  }
  throw failure;
}

/** In Chromium this fails on damaged files, which opening a database then mends. */
const listDatabases = () => indexedDB.databases().catch((): IDBDatabaseInfo[] => []);

/**
 * Opens the database for this page alone. Every opening raises the database's version by one, which makes the browser
 * wait until no other page has it open: two pages can never write to it at the same time.
 */
async function openAlone(name: string, known: IDBDatabaseInfo[], events: Events): Promise<IDBPDatabase> {
  for (let databases = known; ; databases = await listDatabases()) {
    const version = databases.find((database) => database.name === name)?.version ?? 0;
    let raised = false;
    try {
      const database = await openDB(name, version + 1, {
        upgrade(upgraded, _from, _to, _transaction, event) {
          raised = true;
          // Chromium throws a damaged database away by itself, and this is where it says so.
          const { dataLoss, dataLossMessage } = event as { dataLoss?: string; dataLossMessage?: string };
          if (dataLoss === 'total') console.error(`[store] what was saved is lost: ${dataLossMessage}`);
          if (!upgraded.objectStoreNames.contains(TABLE)) upgraded.createObjectStore(TABLE);
        },
        blocking(_from, _to, event) {
          events.onWanted();
          (event.target as IDBDatabase).close();
        },
        terminated: events.onLost,
      });
      if (raised) return database;
      database.close();
    } catch (error) {
      // Another page raised the version in between: ask again.
      if (!(error instanceof DOMException && error.name === 'VersionError')) throw error;
    }
  }
}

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

function save(database: IDBPDatabase, keys: string[], read: ReadValue): void {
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
  transaction.onabort = () => {
    // One value too large for the disk must not take the others with it.
    if (keys.length > 1) for (const key of keys) save(database, [key], read);
    else console.error(`[store] "${keys[0]}" could not be saved: ${transaction.error?.message}`);
  };
  transaction.commit();
}
