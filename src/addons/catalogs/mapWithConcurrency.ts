/** So long a task keeps its place to itself. */
const PATIENCE_MS = 1000;

/**
 * Runs a task for every item, `limit` at a time, and counts those that failed.
 *
 * Items of one owner, such as an add-on, take turns with those of the others, and a task that keeps us waiting gives its
 * place to the next one while it goes on: whoever never answers holds up only itself.
 */
export async function mapWithConcurrency<Item>(
  items: readonly Item[],
  limit: number,
  task: (item: Item) => Promise<void>,
  ownerOf: (item: Item) => string = () => '',
): Promise<{ failed: number }> {
  const waiting = [...items];
  const underWay = new Map<string, number>();
  const load = (item: Item) => underWay.get(ownerOf(item)) ?? 0;
  let failed = 0;

  function takeNext(): Item {
    let next = 0;
    for (let at = 1; at < waiting.length && load(waiting[next]!) > 0; at++) {
      if (load(waiting[at]!) < load(waiting[next]!)) next = at;
    }
    return waiting.splice(next, 1)[0]!;
  }

  async function run(item: Item): Promise<void> {
    const owner = ownerOf(item);
    underWay.set(owner, load(item) + 1);
    try {
      await task(item);
    } catch {
      failed += 1;
    }
    underWay.set(owner, load(item) - 1);
  }

  const running: Promise<void>[] = [];
  async function work(): Promise<void> {
    while (waiting.length > 0) {
      const task = run(takeNext());
      running.push(task);
      let timer: ReturnType<typeof setTimeout> | undefined;
      const patience = new Promise<void>((resolve) => {
        timer = setTimeout(resolve, PATIENCE_MS);
      });
      await Promise.race([task, patience]);
      clearTimeout(timer);
    }
  }

  await Promise.all(Array.from({ length: Math.min(limit, items.length) }, work));
  await Promise.all(running);
  return { failed };
}
