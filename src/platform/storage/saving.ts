import { untilSaved } from './fullDisk';
import type { StoreDatabase, StoredValue } from './storeDatabase';

/** The browser had closed the connection, which says nothing of the disk. */
const wasClosed = (reason: unknown) => reason instanceof DOMException && reason.name === 'InvalidStateError';

/** Keeps the database like the store. What the browser refuses stays in memory and is saved as soon as it can be. */
export function keepSaved(values: ReadonlyMap<string, StoredValue>, { connection: first, reconnect }: StoreDatabase) {
  let connection = first;
  const changed = new Set<string>();
  const refused = new Map<string, unknown>();
  let isRecovering = false;
  /** The disk has refused something since all was saved last. */
  let isDiskFailing = false;

  async function save(keys: string[]): Promise<void> {
    for (const [key, reason] of await connection.save(keys, (name) => values.get(name))) {
      refused.set(key, reason);
      isDiskFailing ||= !wasClosed(reason);
    }
  }

  /** After a failed write the browser may take no other on the same connection. */
  async function saveAnew(): Promise<void> {
    const opened = await reconnect();
    if (opened.isNew && !isDiskFailing) {
      // The user has cleared the site's data, and nothing may bring it back while the page ends.
      location.reload();
      await new Promise(() => {});
    }
    connection.close();
    connection = opened;
    const missing = opened.isNew ? [...values.keys()] : [...refused.keys()];
    refused.clear();
    await save(missing);
    const [reason] = refused.values();
    if (refused.size > 0) throw reason;
  }

  async function recover(): Promise<void> {
    if (isRecovering) return;
    isRecovering = true;
    do await untilSaved(saveAnew);
    while (refused.size > 0);
    isRecovering = false;
    isDiskFailing = false;
  }

  function saveChanged(): void {
    const keys = [...changed];
    changed.clear();
    void save(keys).then(() => (refused.size > 0 ? recover() : undefined));
  }

  return {
    change(key: string): void {
      // Once for all that the running task changes.
      if (changed.size === 0) queueMicrotask(saveChanged);
      changed.add(key);
    },
    /** For when the browser has closed the connection on its own. */
    recover,
  };
}
