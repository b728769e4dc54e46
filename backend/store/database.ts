import { chmodSync, closeSync, existsSync, fsyncSync, linkSync, openSync, rmSync, statSync } from 'node:fs';
import { statfs } from 'node:fs/promises';
import { dirname } from 'node:path';
import { readJournal } from './journal';
import { UnusableDataError } from './unusableDataError';

/** Sets a record. Without `record`, deletes the stored one. With a null `id`, deletes all of the owner's records. */
export type Change = [table: string, owner: string, id: string | null, record?: unknown];

export interface Database {
  /** Every record, in the order in which they were first set. Can be read only once, before the first write. */
  read(): Iterable<Change>;
  /** Writes all changes or none. */
  write(changes: Iterable<Change>): Promise<void>;
  /** Merges the write-ahead log into the database file. */
  close(): Promise<void>;
}

const NEW_FILE = `
  pragma auto_vacuum = full;
  create table records (
    position integer primary key,
    owner text not null,
    name text not null,
    id text not null,
    record text not null,
    unique (owner, name, id)
  )`;

/** How long a write waits for another program's lock. */
const TIMEOUT_MS = 5000;

/**
 * Minimum free disk space for sharing the database with other programs. For sharing, SQLite maps a file into memory. If
 * a change to that file needs new disk space (as on btrfs) and the disk is full, the system kills this process.
 */
const MIN_FREE_BYTES = 4 * 1024 * 1024;

/** Escapes texts as JSON does, since the driver cuts them off at the first null character. */
const toKey = (text: string) => JSON.stringify(text).slice(1, -1);
const fromKey = (key: string): string => JSON.parse(`"${key}"`);

const codeOf = (error: unknown) => String((error as { code?: unknown }).code);

async function loadDriver() {
  try {
    return (await import('libsql/promise')).default;
  } catch (cause) {
    const lacksLibrary = process.platform === 'win32' && codeOf(cause) === 'ERR_DLOPEN_FAILED';
    const system = `${process.platform} on ${process.arch}`;
    const advice = lacksLibrary
      ? 'It needs the Visual C++ runtime of Microsoft: winget install Microsoft.VCRedist.2015+.x64'
      : system === 'win32 on arm64'
        ? 'Replace Node.js with its x64 version, which Windows also runs on ARM.'
        : 'Delete node_modules and start again; if that does not help, there is none for this system.';
    throw new UnusableDataError(
      `The package libsql, which keeps the accounts, does not load for ${system}. ${advice}`,
      {
        cause,
      },
    );
  }
}

/** Returns false for disks that don't report their size, or report 0. */
async function isNearlyFull(folder: string): Promise<boolean> {
  const { blocks, bavail, bsize } = await statfs(folder).catch(() => ({ blocks: 0, bavail: 0, bsize: 0 }));
  return blocks > 0 && bavail * bsize < MIN_FREE_BYTES;
}

/** Lets only the owner read the file. A restored backup often has other permissions. */
function makePrivate(path: string) {
  try {
    chmodSync(path, 0o600);
  } catch {
    // The file is missing or belongs to another user, or the disk has no permissions.
  }
}

async function connect(path: string, isShared: boolean) {
  const Driver = await loadDriver();
  closeSync(openSync(path, 'a', 0o600));
  for (const file of [path, `${path}-wal`, `${path}-shm`]) makePrivate(file);
  const connection = new Driver(path, { timeout: TIMEOUT_MS });
  try {
    await connection.exec(`
      pragma locking_mode = ${isShared ? 'normal' : 'exclusive'};
      pragma synchronous = full;
      pragma secure_delete = on;
      select 1 from sqlite_schema`);
  } catch (error) {
    connection.close();
    throw error;
  }
  const tables = await connection.prepare('select name from sqlite_schema');
  if (!tables.get()) await connection.exec(NEW_FILE);
  // With a write-ahead log, each write waits for the disk only once. On a full disk the mode stays as it is.
  await connection.exec('pragma journal_mode = wal').catch(() => {});
  return connection;
}

const damaged = (path: string, cause: unknown) =>
  new UnusableDataError(
    `${path} is damaged. Move it and the files whose names begin with it away, then put a backup there or start without accounts.`,
    { cause },
  );

function explain(path: string, cause: unknown): UnusableDataError {
  if (cause instanceof UnusableDataError) return cause;
  if (/^SQLITE_(CORRUPT|NOTADB)/.test(codeOf(cause))) return damaged(path, cause);
  const reason = /^(SQLITE_FULL|ENOSPC)$/.test(codeOf(cause)) ? 'the disk is full' : (cause as Error).message;
  const advice = 'KINZO_HOME can name a folder on another disk.';
  return new UnusableDataError(`The accounts in ${dirname(path)} can't be opened: ${reason}. ${advice}`, { cause });
}

/** Syncs the folder too. Otherwise the file could reappear after a power failure and undo later writes. */
function removeForGood(path: string) {
  rmSync(path);
  try {
    const folder = openSync(dirname(path), 'r');
    fsyncSync(folder);
    closeSync(folder);
  } catch {
    // Windows can't sync folders, and doesn't need to. Some network disks can't either.
  }
}

async function open(path: string, journal: string | undefined): Promise<Database> {
  const folder = dirname(path);
  /**
   * Copy of the file that held the accounts before there was a database, for a downgrade. Deleted as soon as an account
   * or profile is deleted, since the copy still contains its data.
   */
  const journalCopy = `${journal ?? path}.old`;
  let isShared = !(await isNearlyFull(folder));
  const connection = await connect(path, isShared).catch((error) => {
    // If a disk quota is used up, SQLite has no space for its shared-memory file. An unshared database needs none.
    if (!isShared || !codeOf(error).startsWith('SQLITE_IOERR')) throw error;
    isShared = false;
    return connect(path, isShared);
  });
  const set = await connection.prepare(`
    insert into records (owner, name, id, record) values (?, ?, ?, ?)
    on conflict do update set record = excluded.record`);
  const remove = await connection.prepare('delete from records where owner = ? and name = ? and id = ?');
  const forget = await connection.prepare('delete from records where owner = ?');

  const lacksRoom = async () => isShared && (await isNearlyFull(folder));
  /** Whether the write-ahead log may still contain a deleted owner's records. */
  let mustEmptyLog = true;
  let closed: Promise<void> | undefined;

  /** Fails while another program is reading, and is retried after the next write. */
  async function emptyLog() {
    if (await lacksRoom()) return;
    await connection.exec('pragma busy_timeout = 0');
    await connection.exec('pragma wal_checkpoint(truncate)').catch(() => {});
    await connection.exec(`pragma busy_timeout = ${TIMEOUT_MS}`);
    mustEmptyLog = (statSync(`${path}-wal`, { throwIfNoEntry: false })?.size ?? 0) > 0;
  }

  async function write(changes: Iterable<Change>) {
    if (await lacksRoom()) throw Object.assign(new Error('The disk is full'), { code: 'ENOSPC' });
    await connection.exec('begin immediate');
    try {
      for (const [name, owner, id, record] of changes) {
        const ownerKey = toKey(owner);
        if (id === null) {
          forget.run([ownerKey]);
          rmSync(journalCopy, { force: true });
          mustEmptyLog = true;
        } else if (record === undefined) remove.run([ownerKey, name, toKey(id)]);
        else set.run([ownerKey, name, toKey(id), JSON.stringify(record)]);
      }
      // Runs in another thread, so that other requests don't wait for the disk.
      await connection.exec('commit');
    } catch (error) {
      // Fails if SQLite has rolled back already, as on a full disk.
      await connection.exec('rollback').catch(() => {});
      throw error;
    }
    if (mustEmptyLog) await emptyLog();
  }

  async function leave() {
    // Releases the file's lock. `close` doesn't, since prepared statements keep the file open until they are
    // garbage-collected.
    if (!(await lacksRoom())) {
      const release = 'pragma journal_mode = delete; pragma locking_mode = normal; select 1 from records limit 1';
      await connection.exec(release).catch(() => {});
    }
    connection.close();
  }

  await emptyLog();
  const [check] = (await connection.prepare('pragma integrity_check')).raw().get();
  if (check !== 'ok') throw damaged(path, check);
  if (journal && existsSync(journal)) {
    try {
      linkSync(journal, journalCopy);
    } catch {
      // The copy is optional, since some disks have no hard links.
    }
    await write(readJournal(journal));
    await emptyLog();
    // Deletes the partial copy that a killed process may have left.
    rmSync(`${journal}.new`, { force: true });
    removeForGood(journal);
  }

  const rows = await (await connection.prepare('select name, owner, id, record from records order by position'))
    .raw()
    .iterate();
  return {
    *read() {
      for (const [name, owner, id, record] of rows) {
        try {
          yield [name, fromKey(owner), fromKey(id), JSON.parse(record)];
        } catch (cause) {
          throw damaged(path, cause);
        }
      }
    },
    write,
    close() {
      closed ??= leave();
      return closed;
    },
  };
}

/** Opens a database that other programs can read and copy at the same time. Imports the journal of earlier versions. */
export function openDatabase(path: string, journal?: string): Promise<Database> {
  return open(path, journal).catch((error) => {
    throw explain(path, error);
  });
}
