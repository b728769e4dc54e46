import { AsyncLocalStorage } from 'node:async_hooks';
import { isDeeperThan } from '../http/body';
import type { Change, Database } from './database';

/**
 * Everything the backend keeps, as records in tables. Each record belongs to an owner, an account or a profile, so that
 * nothing can be found without saying whose it is, and all of an owner can be forgotten at once.
 *
 * Records are plain values: a change sets a new one and never alters the old. What is changed without a wait in between
 * reaches the file as a whole or not at all.
 */
interface Table<T> {
  get(owner: string, id: string): T | undefined;
  /** The owner's records by id, in the order in which they were first set. */
  of(owner: string): ReadonlyMap<string, T>;
  set(owner: string, id: string, record: T): void;
  delete(owner: string, id: string): void;
}

export interface Store {
  table<T>(name: string): Table<T>;
  /** Deletes the records of this owner from every table. */
  forget(owner: string): void;
  /** How much memory this owner's records take in all tables: about as many bytes. */
  sizeOf(owner: string): number;
  /**
   * Settles when all that `work` has read and changed would survive the end of this process. When the disk does not take
   * its changes, they are taken back and this fails.
   */
  keep(work: () => Promise<unknown>): Promise<void>;
  /** For changes whose loss does no harm: no `keep` around them fails for them. */
  unkept(work: () => void): void;
  close(): Promise<void>;
}

/** Changes that go to the disk together. */
interface Batch {
  changes: Change[];
  /** Each takes one of them back. */
  undo: (() => void)[];
  written: Promise<void>;
  failure?: unknown;
}

type Records = Map<string, Map<string, unknown>>;
const none = new Map<string, never>();

/** JSON is read at any depth but written only to a few thousand: one such record would fail every write after it. */
const DEEPEST = 200;

/** In writing, many small values would seem far smaller than they are. */
function bytesOf(value: unknown): number {
  if (typeof value === 'string') return 16 + value.length;
  if (typeof value !== 'object' || value === null) return 8;
  let bytes = 56;
  for (const [key, inner] of Object.entries(value)) bytes += key.length + bytesOf(inner);
  return bytes;
}

const sizeOfRecord = (id: string, record: unknown) => (record === undefined ? 0 : id.length + bytesOf(record));

/** Without a database the records live as long as the process. */
export function createStore(database?: Database): Store {
  const tables = new Map<string, Records>();
  /** Of the owners that somebody has asked for. */
  const sizes = new Map<string, number>();

  function put(name: string, owner: string, id: string, record: unknown) {
    const table = tables.get(name) ?? new Map();
    const records = table.get(owner) ?? new Map();
    if (record === undefined) records.delete(id);
    else records.set(id, record);
    if (records.size > 0) table.set(owner, records);
    else table.delete(owner);
    tables.set(name, table);
  }

  /** Returns what takes the change back. A record that was deleted then stands last. */
  function apply([name, owner, id, record]: Change): () => void {
    if (id === null) {
      const forgotten = [...tables.values()].map((table) => ({ table, records: table.get(owner) }));
      for (const { table } of forgotten) table.delete(owner);
      return () => {
        for (const { table, records } of forgotten) if (records) table.set(owner, records);
      };
    }
    const before = tables.get(name)?.get(owner)?.get(id);
    put(name, owner, id, record);
    return () => put(name, owner, id, before);
  }

  if (database) for (const change of database.read()) apply(change);

  /** Takes all that comes together while the last batch is written, so that many small writes share one trip to the disk. */
  let collecting: Batch | undefined;
  let writing = Promise.resolve();
  const batchesOfWork = new AsyncLocalStorage<Set<Batch>>();

  function startBatch(target: Database): Batch {
    const batch: Batch = { changes: [], undo: [], written: Promise.resolve() };
    batch.written = writing.then(() => write(target, batch));
    writing = batch.written.catch(() => {});
    return batch;
  }

  async function write(target: Database, batch: Batch) {
    if (batch.failure) throw batch.failure;
    collecting = undefined;
    try {
      await target.write(batch.changes);
    } catch (error) {
      // What came since may build on what is lost.
      for (const lost of [collecting, batch]) {
        for (const takeBack of lost?.undo.reverse() ?? []) takeBack();
        if (lost) lost.failure = error;
      }
      collecting = undefined;
      sizes.clear();
      throw error;
    }
  }

  function change(...entry: Change) {
    const [name, owner, id, record] = entry;
    if (isDeeperThan(DEEPEST, entry)) throw new Error(`A record of ${name} is nested too deeply to be kept`);
    const size = sizes.get(owner);
    if (id === null) sizes.delete(owner);
    else if (size !== undefined) {
      sizes.set(owner, size + sizeOfRecord(id, record) - sizeOfRecord(id, tables.get(name)?.get(owner)?.get(id)));
    }
    const undo = apply(entry);
    if (!database) return;
    collecting ??= startBatch(database);
    collecting.changes.push(entry);
    collecting.undo.push(undo);
    batchesOfWork.getStore()?.add(collecting);
  }

  return {
    table<T>(name: string): Table<T> {
      const of = (owner: string) => (tables.get(name)?.get(owner) ?? none) as ReadonlyMap<string, T>;
      return {
        of,
        get: (owner, id) => of(owner).get(id),
        set: (owner, id, record) => change(name, owner, id, record),
        delete: (owner, id) => {
          if (of(owner).has(id)) change(name, owner, id);
        },
      };
    },
    forget: (owner) => change('', owner, null),
    sizeOf(owner) {
      let size = sizes.get(owner);
      if (size === undefined) {
        size = 0;
        for (const table of tables.values()) {
          for (const [id, record] of table.get(owner) ?? none) size += sizeOfRecord(id, record);
        }
        sizes.set(owner, size);
      }
      return size;
    },
    async keep(work) {
      const batches = new Set<Batch>();
      await batchesOfWork.run(batches, work);
      await writing;
      await Promise.all([...batches].map(({ written }) => written));
    },
    unkept: (work) => batchesOfWork.run(new Set(), work),
    async close() {
      await writing;
      await database?.close();
    },
  };
}
