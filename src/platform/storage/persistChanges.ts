import { isDiskFull, retryUntilSaved } from './fullDisk';
import { secureStore } from './secureStore';
import type { StoreDatabase, StoredValue } from './storeDatabase';

/** Set in `localStorage` while the disk is full. Gone if the user clears the site's data in the meantime. */
const FULL_MARK = 'disk-full';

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
  /** Whether the mark was set for this full disk. Never set again, since it must stay gone if the user clears the data. */
  let isMarked = false;

  async function save(keys: string[]): Promise<void> {
    for (const [key, reason] of await connection.save(keys, (name) => values.get(name))) refused.set(key, reason);
  }

  /** Retries on a new connection, since after a failed write the browser may accept no more on the old one. */
  async function saveAgain(): Promise<void> {
    const opened = await reconnect().catch((error) => {
      if (isDiskFull(error) && !isMarked) localStorage.setItem(FULL_MARK, '1');
      isMarked ||= isDiskFull(error);
      throw error;
    });
    // On a full disk, Chromium may delete the database because it can't repair it.
    const wasDeletedByBrowser = opened.isNew && isMarked && localStorage.getItem(FULL_MARK) !== null;
    isMarked = false;
    localStorage.removeItem(FULL_MARK);
    if (opened.isNew && !wasDeletedByBrowser) {
      // The user has cleared the site's data, and nothing may write it back before the page reloads.
      location.reload();
      await new Promise(() => {});
    }
    connection.close();
    connection = opened;
    const isEmpty = opened.replacesDamaged || wasDeletedByBrowser;
    const missing = isEmpty ? [...values.keys()] : [...refused.keys()];
    refused.clear();
    await save(missing);
    // The browser deletes all databases together. Without its session, the next start would sign the user out.
    if (isEmpty) await secureStore.saveAgain();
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
