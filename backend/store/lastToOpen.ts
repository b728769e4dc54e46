import { randomUUID } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Database } from './database';

/**
 * Computers that share a folder on the network see nothing of each other's processes. Whoever opens the accounts notes it in a
 * file beside them, and whoever finds another's note there before a write must not write any more: `onLost` never returns.
 */
export function forLastToOpen(folder: string, onLost: () => never) {
  const path = join(folder, 'accounts.owner');
  const own = randomUUID();
  const hasNoted = writeNote(path, own);
  return (database: Database): Database => ({
    ...database,
    write(changes) {
      if (hasNoted && readNote(path, own) !== own) onLost();
      return database.write(changes);
    },
  });
}

/** A full disk has no room for it, and must not keep anybody from reading. */
function writeNote(path: string, note: string): boolean {
  try {
    writeFileSync(path, note);
    return true;
  } catch {
    return false;
  }
}

/** An empty one is another's that had no room. */
function readNote(path: string, own: string): string {
  try {
    return readFileSync(path, 'utf8') || own;
  } catch {
    return own;
  }
}
