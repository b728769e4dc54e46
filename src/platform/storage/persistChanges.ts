import { retryUntilSaved } from './fullDisk';
import type { StoreDatabase, StoredValue } from './storeDatabase';

/**
 * Writes every change of `values` to the database. Values that can't be written stay in memory and are retried until
 * they can.
 */
export function persistChanges(
  values: ReadonlyMap<string, StoredValue>,
  { connection: first, reconnect }: StoreDatabase,
) {
  let connection = first;
  const changed = new Set<string>();
  const refused = new Map<string, unknown>();
  let isRecovering = false;

  async function save(keys: string[]): Promise<void> {
    for (const [key, reason] of await connection.save(keys, (name) => values.get(name))) refused.set(key, reason);
  }

  /** Retries on a new connection, since after a failed write the browser may accept no more on the old one. */
  async function saveAgain(): Promise<void> {
    const opened = await reconnect();
    if (opened.isNew) {
      // The user has cleared the site's data, and nothing may write it back before the page reloads.
      location.reload();
      await new Promise(() => {});
    }
    connection.close();
    connection = opened;
    const missing = opened.replacesDamaged ? [...values.keys()] : [...refused.keys()];
    refused.clear();
    await save(missing);
    const [reason] = refused.values();
    if (refused.size > 0) throw reason;
  }

  async function recover(): Promise<void> {
    if (isRecovering) return;
    isRecovering = true;
    do await retryUntilSaved(saveAgain);
    while (refused.size > 0);
    isRecovering = false;
  }

  function saveChanged(): void {
    const keys = [...changed];
    changed.clear();
    void save(keys).then(() => (refused.size > 0 ? recover() : undefined));
  }

  return {
    change(key: string): void {
      // Batches all changes of the running task into one write.
      if (changed.size === 0) queueMicrotask(saveChanged);
      changed.add(key);
    },
    /** Call this when the browser has closed the database. */
    recover,
  };
}
