import { randomUUID } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Database } from './database';

/**
 * Computers that share a network folder don't see each other's processes. So each writes an ID to `accounts.keeper`
 * when it opens the accounts, and checks before each write that no other ID has replaced it. If one has, `onLost` is
 * called, which must not return.
 */
export function guardOwnership(folder: string, onLost: () => never) {
  const path = join(folder, 'accounts.keeper');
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

/** Returns false if the disk is full, since the accounts must still be readable then. */
function writeNote(path: string, note: string): boolean {
  try {
    writeFileSync(path, note);
    return true;
  } catch {
    return false;
  }
}

/** An empty file comes from another process that had no disk space, and is ignored. */
function readNote(path: string, own: string): string {
  try {
    return readFileSync(path, 'utf8') || own;
  } catch {
    return own;
  }
}
