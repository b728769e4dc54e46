/** Runs a task for every item, `limit` at a time. A failed task doesn't stop the others. */
export async function mapWithConcurrency<Item>(
  items: readonly Item[],
  limit: number,
  task: (item: Item) => Promise<void>,
): Promise<void> {
  const waiting = items.values();
  async function work(): Promise<void> {
    for (const item of waiting) await task(item).catch(() => {});
  }
  await Promise.all(Array.from({ length: limit }, work));
}
