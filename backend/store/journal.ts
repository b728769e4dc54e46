import { closeSync, createReadStream, mkdirSync, openSync, readSync } from 'node:fs';
import { type FileHandle, open, rename, rm, statfs, truncate } from 'node:fs/promises';
import { dirname } from 'node:path';

/** Table, owner, id and the record, which is left out when it was deleted. A null id: everything of that owner. */
export type Change = [table: string, owner: string, id: string | null, record?: unknown];

export interface Journal {
  /** Everything written, in order. To be read once, before the first write. */
  read(): Iterable<Change>;
  /** All or nothing. `everything` gives what the file holds with these, so that it can be written anew. */
  append(changes: Change[], everything: () => Iterable<Change>): Promise<void>;
  close(): Promise<void>;
}

const SMALLEST_BLOAT = 4 * 1024 * 1024;

/** Written at once, so that whoever asks for something meanwhile hardly waits. */
const PIECE = 256 * 1024;

/** A copy leaves it to what is written meanwhile. */
const SPARE_ROOM = 4 * PIECE;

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

function* piecesOf(changes: Iterable<Change>): Generator<string> {
  let piece = '';
  for (const change of changes) {
    piece += `${JSON.stringify([change])}\n`;
    if (piece.length < PIECE) continue;
    yield piece;
    piece = '';
  }
  yield piece;
}

/** In bytes. Some disks don't tell, or say 0. */
async function roomIn(folder: string): Promise<number> {
  const { bavail, bsize } = await statfs(folder).catch(() => ({ bavail: 0, bsize: 0 }));
  return bavail * bsize || Number.POSITIVE_INFINITY;
}

/** Makes sure that a power failure leaves the names of the files in it as they are now. */
async function keepNamesIn(folder: string): Promise<void> {
  // Windows keeps its folders' names safe by itself, and refuses to be told. Some network disks refuse it too.
  const opened = await open(folder, 'r').catch(() => null);
  await opened?.sync().catch(() => {});
  await opened?.close();
}

/**
 * One file, a line for each write: changes that belong together are there together or not at all, since a crash can only
 * cut the last line short.
 *
 * The file is written anew when it holds many outdated changes, or what an owner had who is forgotten. That happens beside
 * the old one while writes go on there. They follow at the end, and the new file takes the old one's place in one step.
 */
export function openJournal(path: string): Journal {
  mkdirSync(dirname(path), { recursive: true });
  const fresh = `${path}.new`;
  let file: FileHandle | undefined;
  /** Up to here the file holds whole writes. What stands behind them was cut short. */
  let size = 0;
  /** A file beyond this size is written anew. The one that a start finds is too: it may still hold what was forgotten. */
  let largestUnbloated = 0;
  /**
   * How many bytes this run has written, to whichever file. A copy that was begun when this stood at `upTo` lacks the
   * file's last `written - upTo` bytes.
   */
  let written = 0;
  /** What the next copy holds, and how much had been written by then. */
  let due: { changes: Iterable<Change>; upTo: number } | undefined;
  let renewal: Promise<void> | undefined;
  /** The first removes the copy that a killed process has left: it may hold the last of the disk's room. */
  let lastTurn: Promise<unknown> = rm(fresh, { force: true }).catch(() => {});

  /** Nothing may be appended while the files change places. */
  function inTurn(work: () => Promise<void>): Promise<void> {
    const done = lastTurn.then(work);
    lastTurn = done.catch(() => {});
    return done;
  }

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

  async function openEnd(): Promise<FileHandle> {
    const opened = await open(path, 'a', 0o600);
    await truncate(path, size);
    if (size === 0) await keepNamesIn(dirname(path));
    return opened;
  }

  async function write(changes: Change[]): Promise<void> {
    const line = Buffer.from(`${JSON.stringify(changes)}\n`);
    file ??= await openEnd();
    try {
      await file.appendFile(line);
      await file.datasync();
      size += line.length;
      written += line.length;
    } catch (error) {
      const failed = file;
      file = undefined;
      await failed.close();
      await truncate(path, size).catch(() => {});
      throw error;
    }
  }

  async function renew({ changes, upTo }: NonNullable<typeof due>): Promise<void> {
    // Not again at every write while there is no room.
    largestUnbloated = size + SMALLEST_BLOAT;
    const copy = await open(fresh, 'w', 0o600);
    try {
      for (const piece of piecesOf(changes)) {
        await copy.writeFile(piece);
        if ((await roomIn(dirname(path))) < SPARE_ROOM) throw new Error('What is written meanwhile needs the room');
      }
      await copy.datasync();
      await inTurn(async () => {
        if (written > upTo) {
          const since = { start: size - (written - upTo), end: size - 1 };
          for await (const piece of createReadStream(path, since)) await copy.writeFile(piece);
        }
        await copy.datasync();
        const copied = (await copy.stat()).size;
        await copy.close();
        await file?.close();
        file = undefined;
        await rename(fresh, path);
        size = copied;
        largestUnbloated = Math.max(SMALLEST_BLOAT, 4 * copied);
        await keepNamesIn(dirname(path));
      });
    } catch (error) {
      await copy.close();
      // Half a copy would hold the last of the disk's room.
      await rm(fresh, { force: true });
      throw error;
    }
  }

  async function renewWhileDue(): Promise<void> {
    while (due) {
      const next = due;
      due = undefined;
      // A disk without room for a second file keeps the first.
      await renew(next).catch(() => {});
    }
    renewal = undefined;
  }

  return {
    read,
    async append(changes, everything) {
      // A copy that is being made may hold what the owner had.
      const forgets = changes.some(([, , id]) => id === null);
      const copied = forgets || (!renewal && size > largestUnbloated) ? everything() : null;
      await inTurn(() => write(changes));
      if (!copied) return;
      due = { changes: copied, upTo: written };
      renewal ??= renewWhileDue();
    },
    async close() {
      await renewal;
      await file?.close();
      file = undefined;
    },
  };
}
