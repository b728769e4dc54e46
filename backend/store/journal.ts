import { closeSync, openSync, readSync } from 'node:fs';
import type { Change } from './database';
import { UnusableDataError } from './unusableDataError';

const NEWLINE = 10;
const NULL_BYTE = 0;

/** Reads in chunks, since the file may exceed the maximum string length. Omits an unfinished last line. */
function* linesOf(path: string): Generator<Buffer> {
  const file = openSync(path, 'r');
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
      // A power failure can leave a huge number of null bytes. Keeps only one, which makes the line invalid.
      begun.push(rest.includes(NULL_BYTE) ? Buffer.of(NULL_BYTE) : Buffer.from(rest));
    }
  } finally {
    closeSync(file);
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
 * Reads the file that held the accounts before there was a database, with one line per write. An invalid last line is
 * ignored, since a power failure can leave one.
 */
export function* readJournal(path: string): Iterable<Change> {
  let number = 0;
  let damaged = 0;
  for (const line of linesOf(path)) {
    if (damaged > 0) {
      throw new UnusableDataError(
        `Line ${damaged} of ${path} is damaged. Mend or delete that line, or move the file away.`,
      );
    }
    number++;
    const changes = parseLine(line);
    if (changes) yield* changes;
    else damaged = number;
  }
}
