const BATCH_SIZE = 6;

/**
 * Runs `runBatch` for a few items at a time, which limits concurrent requests. Stops and resolves to false if
 * `isWanted` returns false after a batch.
 */
export async function runInBatches<Item>(
  items: readonly Item[],
  isWanted: () => boolean,
  runBatch: (batch: readonly Item[]) => Promise<unknown>,
): Promise<boolean> {
  for (let at = 0; at < items.length; at += BATCH_SIZE) {
    await runBatch(items.slice(at, at + BATCH_SIZE));
    if (!isWanted()) return false;
  }
  return true;
}
