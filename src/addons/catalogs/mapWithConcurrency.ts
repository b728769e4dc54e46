/** So long a task keeps its place to itself. */
const PATIENCE_MS = 500;

/**
 * Runs a task for every item, `limit` at a time, and counts those that failed.
 *
 * Items of one owner, such as an add-on, take turns with those of the others. Whoever keeps us waiting gives the place
 * away while it goes on, and gets no further one until it has answered: it holds up only itself. No owner ever has
 * more than `limit` under way.
 */
export function mapWithConcurrency<Item>(
  items: readonly Item[],
  limit: number,
  task: (item: Item) => Promise<void>,
  ownerOf: (item: Item) => string = () => '',
): Promise<{ failed: number }> {
  const waiting = [...items];
  const underWay = new Map<string, number>();
  const slow = new Set<string>();
  let places = limit;
  let left = items.length;
  let failed = 0;

  /** The first one whose owner has the fewest under way. */
  function takeNext(): Item | undefined {
    let best = -1;
    let fewest = Number.POSITIVE_INFINITY;
    for (let at = 0; at < waiting.length && fewest > 0; at++) {
      const owner = ownerOf(waiting[at]!);
      const count = underWay.get(owner) ?? 0;
      if (count >= fewest || count >= limit || slow.has(owner)) continue;
      best = at;
      fewest = count;
    }
    return best < 0 ? undefined : waiting.splice(best, 1)[0];
  }

  return new Promise((resolve) => {
    function startMore(): void {
      while (places > 0) {
        const item = takeNext();
        if (item === undefined) break;
        places -= 1;
        void run(item);
      }
      if (left === 0) resolve({ failed });
    }

    async function run(item: Item): Promise<void> {
      const owner = ownerOf(item);
      underWay.set(owner, (underWay.get(owner) ?? 0) + 1);
      let hasPlace = true;
      const givePlaceAway = () => {
        if (hasPlace) places += 1;
        hasPlace = false;
      };
      const patience = setTimeout(() => {
        slow.add(owner);
        givePlaceAway();
        startMore();
      }, PATIENCE_MS);
      try {
        await task(item);
      } catch {
        failed += 1;
      }
      clearTimeout(patience);
      slow.delete(owner);
      underWay.set(owner, underWay.get(owner)! - 1);
      left -= 1;
      givePlaceAway();
      startMore();
    }

    startMore();
  });
}
