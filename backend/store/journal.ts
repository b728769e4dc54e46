import { closeSync, fsyncSync, mkdirSync, openSync, readSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { type FileHandle, open } from 'node:fs/promises';
import { dirname } from 'node:path';

/** Table, owner, id and the record, which is left out when it was deleted. A null id: everything of that owner. */
export type Change = [table: string, owner: string, id: string | null, record?: unknown];

export interface Journal {
  /** Everything written, in order. To be read once, before the first write. */
  read(): Iterable<Change>;
  append(changes: Change[]): Promise<void>;
  /** Whether the file holds so many outdated changes that it should be written anew. */
  isBloated(): boolean;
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
  let size = 0;
  let sizeWhenNew = 0;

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
      if (changes) yield* changes;
      else damaged = number;
    }
  }

  function replaceNow(changes: Iterable<Change>) {
    const fresh = `${path}.new`;
    const target = openSync(fresh, 'w', 0o600);
    size = 0;
    try {
      for (const change of changes) {
        const line = Buffer.from(`${JSON.stringify([change])}\n`);
        // Writes all of it or fails; a single write to a disk that is nearly full takes the beginning and succeeds.
        writeFileSync(target, line);
        size += line.length;
      }
      fsyncSync(target);
    } catch (error) {
      // Half a copy would hold the last of the disk's room.
      rmSync(fresh, { force: true });
      throw error;
    } finally {
      closeSync(target);
    }
    renameSync(fresh, path);
    const folder = openSync(dirname(path), 'r');
    fsyncSync(folder);
    closeSync(folder);
    sizeWhenNew = size;
  }

  return {
    read,
    async append(changes) {
      file ??= await open(path, 'a', 0o600);
      const line = Buffer.from(`${JSON.stringify(changes)}\n`);
      await file.appendFile(line);
      await file.datasync();
      size += line.length;
    },
    isBloated: () => file === undefined || size > Math.max(SMALLEST_BLOAT, 4 * sizeWhenNew),
    async replace(changes) {
      await file?.close();
      replaceNow(changes);
      file = await open(path, 'a', 0o600);
    },
    async close() {
      await file?.close();
      file = undefined;
    },
  };
}
