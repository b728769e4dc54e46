import { randomUUID } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Database } from './database';

/**
 * Computers that share a folder on the network see nothing of each other's processes. Whoever opens the accounts notes it in a
 * file beside them, and whoever finds another's note there before a write must not write any more: `onLost` never returns.
 */
export function forLastToOpen(folder: string, onLost: () => never) {
  const path = join(folder, 'accounts.keeper');
  const own = randomUUID();
  writeFileSync(path, own);
  return (database: Database): Database => ({
    ...database,
    write(changes) {
      if (readNote(path, own) !== own) onLost();
      return database.write(changes);
    },
  });
}

/** Nobody else is known to be there when it can't be read. */
function readNote(path: string, own: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return own;
  }
}
