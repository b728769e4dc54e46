import { closeSync, fsyncSync, mkdirSync, openSync, readSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { type FileHandle, open, truncate } from 'node:fs/promises';
import { dirname } from 'node:path';

/** Table, owner, id and the record, which is left out when it was deleted. A null id: everything of that owner. */
export type Change = [table: string, owner: string, id: string | null, record?: unknown];

export interface Journal {
  /** Everything written, in order. To be read once, before the first write. */
  read(): Iterable<Change>;
  /** All or nothing. */
  append(changes: Change[]): Promise<void>;
  /** Whether the file holds so many outdated changes that it should be written anew. */
  isBloated(): boolean;
  /** Needs room for a second file beside the first. When there is none, the first stays. */
  replace(changes: Iterable<Change>): Promise<void>;
  close(): Promise<void>;
}

const SMALLEST_BLOAT = 4 * 1024 * 1024;

const NEWLINE = 10;
const BLANK = 0;

/** Read in pieces, since a file may be longer than any text can be. What has no end is no line yet. */
function* linesOf(path: string): Generator<Buffer> {
  const file = openIfThere(path);
  if (file === null) return;
  const piece = Buffer.allocUnsafe(1024 * 1024);
  let begun: Buffer[] = [];
  try {
    for (let length = readSync(file, piece); length > 0; length = readSync(file, piece)) {
      let rest = piece.subarray(0, length);
      for (let end = rest.indexOf(NEWLINE); end !== -1; end = rest.indexOf(NEWLINE)) {
        yield Buffer.concat([...begun, rest.subarray(0, end)]);
        begun = [];
        rest = rest.subarray(end + 1);
      }
      // A power failure can leave any number of blanks. One is enough to spoil the line.
      begun.push(rest.includes(BLANK) ? Buffer.of(BLANK) : Buffer.from(rest));
    }
  } finally {
    closeSync(file);
  }
}

function openIfThere(path: string): number | null {
  try {
    return openSync(path, 'r');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null;
    throw error;
  }
}

function parseLine(line: Buffer): Change[] | null {
  try {
    return JSON.parse(line.toString());
  } catch {
    return null;
  }
}

/**
 * One file, a line for each write: changes that belong together are there together or not at all, since a crash can only
 * cut the last line short. The file is written anew beside the old one, which then takes its place in one step.
 */
export function openJournal(path: string): Journal {
  mkdirSync(dirname(path), { recursive: true });
  let file: FileHandle | undefined;
  /** Up to here the file holds whole writes. What stands behind them was cut short. */
  let size = 0;
  let largestUnbloated = 0;

  /** When the power fails, the last line may have its full length and yet hold nothing. */
  function* read(): Iterable<Change> {
    let number = 0;
    let damaged = 0;
    for (const line of linesOf(path)) {
      if (damaged > 0) {
        throw new Error(`Line ${damaged} of ${path} is damaged. Mend or delete that line, or move the file away.`);
      }
      number++;
      const changes = parseLine(line);
      if (changes) {
        yield* changes;
        size += line.length + 1;
      } else damaged = number;
    }
  }

  /** Returns the size of the copy. */
  function writeCopy(target: string, changes: Iterable<Change>): number {
    const copy = openSync(target, 'w', 0o600);
    let written = 0;
    try {
      for (const change of changes) {
        const line = Buffer.from(`${JSON.stringify([change])}\n`);
        // Writes all of it or fails; a single write to a disk that is nearly full takes the beginning and succeeds.
        writeFileSync(copy, line);
        written += line.length;
      }
      fsyncSync(copy);
      return written;
    } catch (error) {
      // Half a copy would hold the last of the disk's room.
      rmSync(target, { force: true });
      throw error;
    } finally {
      closeSync(copy);
    }
  }

  async function openEnd(): Promise<FileHandle> {
    const opened = await open(path, 'a', 0o600);
    await truncate(path, size);
    return opened;
  }

  return {
    read,
    async append(changes) {
      const line = Buffer.from(`${JSON.stringify(changes)}\n`);
      file ??= await openEnd();
      try {
        await file.appendFile(line);
        await file.datasync();
        size += line.length;
      } catch (error) {
        const failed = file;
        file = undefined;
        await failed.close();
        await truncate(path, size).catch(() => {});
        throw error;
      }
    },
    // A new file begins as a copy too, so that its folder is sure to hold it.
    isBloated: () => size === 0 || size > largestUnbloated,
    async replace(changes) {
      const fresh = `${path}.new`;
      // Not again at every write while there is no room.
      largestUnbloated = size + SMALLEST_BLOAT;
      const copied = writeCopy(fresh, changes);
      await file?.close();
      file = undefined;
      renameSync(fresh, path);
      size = copied;
      largestUnbloated = Math.max(SMALLEST_BLOAT, 4 * copied);
      // Windows keeps its folders' names safe by itself, and refuses to be told.
      if (process.platform === 'win32') return;
      const folder = openSync(dirname(path), 'r');
      fsyncSync(folder);
      closeSync(folder);
    },
    async close() {
      await file?.close();
      file = undefined;
    },
  };
}
