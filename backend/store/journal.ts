import { closeSync, fsyncSync, mkdirSync, openSync, readFileSync, renameSync, writeSync } from 'node:fs';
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

/**
 * One file, a line for each write: changes that belong together are there together or not at all, since a crash can only
 * cut the last line short. The file is written anew beside the old one, which then takes its place in one step.
 */
export function openJournal(path: string): Journal {
  mkdirSync(dirname(path), { recursive: true });
  let file: FileHandle | undefined;
  let size = 0;
  let sizeWhenNew = 0;

  function* read(): Iterable<Change> {
    let text = '';
    try {
      text = readFileSync(path, 'utf8');
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
    }
    const whole = text.lastIndexOf('\n') + 1;
    for (let start = 0; start < whole; ) {
      const end = text.indexOf('\n', start);
      yield* readLine(text.slice(start, end), end + 1 === whole);
      start = end + 1;
    }
  }

  /** When the power fails, the last line may have its full length and yet hold nothing. */
  function readLine(line: string, isLast: boolean): Change[] {
    try {
      return JSON.parse(line);
    } catch (error) {
      if (isLast) return [];
      throw error;
    }
  }

  function replaceNow(changes: Iterable<Change>) {
    const fresh = `${path}.new`;
    const target = openSync(fresh, 'w', 0o600);
    size = 0;
    for (const change of changes) size += writeSync(target, `${JSON.stringify([change])}\n`);
    fsyncSync(target);
    closeSync(target);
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
