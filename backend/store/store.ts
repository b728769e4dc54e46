import { AsyncLocalStorage } from 'node:async_hooks';
import { isDeeperThan } from '../nesting';
import type { Change, Database } from './database';

/**
 * All of the backend's data, as records in tables. Each record belongs to an owner, which is an account or a profile.
 * Lookups need the owner, and all of an owner's records can be deleted at once.
 *
 * Records are immutable: a change sets a new one. Changes without an `await` in between are written together or not at
 * all.
 */
interface Table<T> {
  get(owner: string, id: string): T | undefined;
  /** The owner's records by ID, in the order in which they were first set. */
  of(owner: string): ReadonlyMap<string, T>;
  set(owner: string, id: string, record: T): void;
  delete(owner: string, id: string): void;
}

export interface Store {
  table<T>(name: string): Table<T>;
  forget(owner: string): void;
  /** Approximate number of bytes that the owner's records take in memory. */
  sizeOf(owner: string): number;
  /**
   * Resolves when everything that `work` has read and changed is on the disk. If writing fails, the changes are rolled
   * back and the promise rejects.
   */
  keep(work: () => Promise<unknown>): Promise<void>;
  /** Runs `work`, whose changes may be lost: if they can't be written, a surrounding `keep` doesn't reject. */
  unkept(work: () => void): void;
  close(): Promise<void>;
}

/** Changes that are written to the disk together. */
interface Batch {
  changes: Change[];
  /** Functions that each revert one change. */
  undo: (() => void)[];
  written: Promise<void>;
  failure?: unknown;
}

type Records = Map<string, Map<string, unknown>>;
const none = new Map<string, never>();

/** Maximum nesting of a record. `JSON.stringify` fails at a few thousand levels, and the whole batch with it. */
const MAX_DEPTH = 200;

/** Estimates memory, not JSON length: many small values take far more memory than their text. */
function bytesOf(value: unknown): number {
  if (typeof value === 'string') return 16 + value.length;
  if (typeof value !== 'object' || value === null) return 8;
  let bytes = 56;
  for (const [key, inner] of Object.entries(value)) bytes += key.length + bytesOf(inner);
  return bytes;
}

const sizeOfRecord = (id: string, record: unknown) => (record === undefined ? 0 : id.length + bytesOf(record));

/** Without a database, the records exist only in memory. */
export function createStore(database?: Database): Store {
  const tables = new Map<string, Records>();
  /** Results of `sizeOf`, kept up to date. */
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

  /** Returns a function that reverts the change. A restored record comes after its owner's other records. */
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

  /** Collects changes while the last batch is written, so that many small writes wait for the disk only once. */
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
      // Later changes may depend on the lost ones, so they are reverted too.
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
    if (isDeeperThan(MAX_DEPTH, entry)) throw new Error(`A record of ${name} is nested too deeply to be kept`);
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
