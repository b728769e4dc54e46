/** After this long without data, an owner's task gives its place to others. On a slow line, too, data comes sooner. */
const TIMEOUT_MS = 1000;
/** The same while data is coming in, for then it is mostly the line that is slow. */
const SENDING_TIMEOUT_MS = 10_000;
/** Many together would all be late. */
const ON_A_SLOW_LINE = 2;

interface Turns<Item> {
  /** Items of one owner, such as an add-on, take turns with those of the others. */
  ownerOf(item: Item): string;
  /** Whether a part of what an owner was asked for has just come. */
  isSending(owner: string): boolean;
  /** Holds back what is still to be asked for while the line is slow. */
  whenSeen(): Promise<void>;
}

const WITHOUT_TURNS: Turns<unknown> = { ownerOf: () => '', isSending: () => false, whenSeen: async () => {} };

/**
 * Runs a task for every item, `limit` at a time, and counts those that failed.
 *
 * With `turns`, two tasks begin, and the others follow unless these show that the line is slow. An owner that keeps silent
 * then holds up only itself: its tasks give their places away, and it gets no further one until it has answered. No owner
 * ever has more than `limit` under way.
 */
export function mapWithConcurrency<Item>(
  items: readonly Item[],
  limit: number,
  task: (item: Item) => Promise<void>,
  turns?: Turns<Item>,
): Promise<{ failed: number }> {
  const { ownerOf, isSending, whenSeen } = turns ?? WITHOUT_TURNS;
  const waiting = [...items];
  const underWay = new Map<string, number>();
  const silent = new Set<string>();
  let line: 'unknown' | 'slow' | 'fast' = turns ? 'unknown' : 'fast';
  let taken = 0;
  let left = items.length;
  let failed = 0;

  /** The first one whose owner has the fewest under way. */
  function takeNext(): Item | undefined {
    let best = -1;
    let fewest = Number.POSITIVE_INFINITY;
    for (let at = 0; at < waiting.length && fewest > 0; at++) {
      const owner = ownerOf(waiting[at]!);
      const count = underWay.get(owner) ?? 0;
      if (count >= fewest || count >= limit || silent.has(owner)) continue;
      best = at;
      fewest = count;
    }
    return best < 0 ? undefined : waiting.splice(best, 1)[0];
  }

  return new Promise((resolve) => {
    async function startMore(): Promise<void> {
      if (left === 0) return resolve({ failed });
      if (line === 'slow') await whenSeen();
      while (taken < (line === 'fast' ? limit : Math.min(limit, ON_A_SLOW_LINE))) {
        const item = takeNext();
        if (item === undefined) break;
        void run(item);
      }
    }

    async function run(item: Item): Promise<void> {
      const owner = ownerOf(item);
      underWay.set(owner, (underWay.get(owner) ?? 0) + 1);
      let hasPlace = false;
      const holdPlace = (holds: boolean) => {
        if (holds !== hasPlace) taken += holds ? 1 : -1;
        hasPlace = holds;
      };
      holdPlace(true);
      const began = Date.now();
      const look = () => {
        const hadAllPlaces = line === 'fast';
        line = [...underWay.keys()].some(isSending) ? 'slow' : 'fast';
        if (isSending(owner) && Date.now() - began < SENDING_TIMEOUT_MS) return holdPlace(true);
        if (line === 'slow' || hadAllPlaces) silent.add(owner);
        holdPlace(false);
        void startMore();
      };
      const clock = setInterval(look, TIMEOUT_MS);
      try {
        await task(item);
      } catch {
        failed += 1;
      }
      clearInterval(clock);
      if (Date.now() - began < TIMEOUT_MS) line = 'fast';
      silent.delete(owner);
      underWay.set(owner, underWay.get(owner)! - 1);
      left -= 1;
      holdPlace(false);
      void startMore();
    }

    void startMore();
  });
}
