import { isDeeperThan } from '../http/body';
import type { Change, Journal } from './journal';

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
  /**
   * Settles when everything set until now would survive the end of this process. Fails when it can't be written; whoever
   * asks next lets it be tried again.
   */
  written(): Promise<void>;
  close(): Promise<void>;
}

type Records = Map<string, Map<string, unknown>>;
const none = new Map<string, never>();

/** JSON is read at any depth but written only to a few thousand: one such record would fail every write after it. */
const DEEPEST = 200;

/** Without a journal the records live as long as the process. */
export function createStore(journal?: Journal): Store {
  const tables = new Map<string, Records>();

  function apply([name, owner, id, record]: Change) {
    if (id === null) {
      for (const table of tables.values()) table.delete(owner);
      return;
    }
    const table = tables.get(name) ?? new Map();
    const records = table.get(owner) ?? new Map();
    if (record === undefined) records.delete(id);
    else records.set(id, record);
    if (records.size > 0) table.set(owner, records);
    else table.delete(owner);
    tables.set(name, table);
  }

  function* everything(): Iterable<Change> {
    for (const [name, table] of tables) {
      for (const [owner, records] of table) for (const [id, record] of records) yield [name, owner, id, record];
    }
  }

  if (journal) for (const change of journal.read()) apply(change);

  let waiting: Change[] = [];
  let writing = Promise.resolve();
  /** The file lacks something that stands here: a write is under way, or failed because the disk was full. */
  let isBehind = false;

  /** Takes all that came together while the last write ran, so that many small writes share one trip to the disk. */
  async function writeWaiting() {
    const changes = waiting;
    waiting = [];
    if (changes.length === 0 && !isBehind) return;
    const isWhole = isBehind || journal?.isBloated();
    isBehind = true;
    await (isWhole ? journal?.replace(everything()) : journal?.append(changes));
    isBehind = false;
  }

  function write() {
    writing = writing.catch(() => {}).then(writeWaiting);
    // Whoever answers for a change hears of a failure through written().
    writing.catch(() => {});
  }

  function change(...entry: Change) {
    if (isDeeperThan(DEEPEST, entry)) throw new Error(`A record of ${entry[0]} is nested too deeply to be kept`);
    apply(entry);
    if (!journal) return;
    if (waiting.push(entry) === 1) write();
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
    written() {
      if (isBehind) write();
      return writing;
    },
    async close() {
      await writing.catch(() => {});
      await journal?.close();
    },
  };
}
