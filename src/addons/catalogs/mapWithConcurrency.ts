/** A task that gets no data for this long no longer counts towards the limit, so that another one can start. */
const TIMEOUT_MS = 1000;
/** Replaces `TIMEOUT_MS` while data is arriving, since the network is then probably slow. */
const RECEIVING_TIMEOUT_MS = 10_000;
/** Limit until the network is known to be fast. On a slow one, more requests would only slow each other down. */
const SLOW_NETWORK_LIMIT = 2;

interface Turns<Item> {
  /** Returns what the item belongs to, such as its add-on. The running tasks are spread evenly among these owners. */
  ownerOf(item: Item): string;
  /** Whether data for one of the owner's tasks is arriving right now. */
  isReceiving(owner: string): boolean;
  /** Resolves when the screen is visible. On a slow network, further tasks wait for it. */
  whenVisible(): Promise<void>;
}

const WITHOUT_TURNS: Turns<unknown> = { ownerOf: () => '', isReceiving: () => false, whenVisible: async () => {} };

/**
 * Runs a task for every item, `limit` at a time, and counts the failures.
 *
 * With `turns`, the limit is two unless the network is known to be fast. A task without a response stops counting
 * towards the limit, and its owner gets no further task until it responds. No owner ever has more than `limit` tasks
 * running.
 */
export function mapWithConcurrency<Item>(
  items: readonly Item[],
  limit: number,
  task: (item: Item) => Promise<void>,
  turns?: Turns<Item>,
): Promise<{ failed: number }> {
  const { ownerOf, isReceiving, whenVisible } = turns ?? WITHOUT_TURNS;
  const waiting = [...items];
  const running = new Map<string, number>();
  const silent = new Set<string>();
  let network: 'unknown' | 'slow' | 'fast' = turns ? 'unknown' : 'fast';
  let usedSlots = 0;
  let left = items.length;
  let failed = 0;

  /** The first item whose owner has the fewest running tasks. */
  function takeNext(): Item | undefined {
    let best = -1;
    let fewest = Number.POSITIVE_INFINITY;
    for (let at = 0; at < waiting.length && fewest > 0; at++) {
      const owner = ownerOf(waiting[at]!);
      const count = running.get(owner) ?? 0;
      if (count >= fewest || count >= limit || silent.has(owner)) continue;
      best = at;
      fewest = count;
    }
    return best < 0 ? undefined : waiting.splice(best, 1)[0];
  }

  return new Promise((resolve) => {
    async function startMore(): Promise<void> {
      if (left === 0) return resolve({ failed });
      if (network === 'slow') await whenVisible();
      while (usedSlots < (network === 'fast' ? limit : Math.min(limit, SLOW_NETWORK_LIMIT))) {
        const item = takeNext();
        if (item === undefined) break;
        void run(item);
      }
    }

    async function run(item: Item): Promise<void> {
      const owner = ownerOf(item);
      running.set(owner, (running.get(owner) ?? 0) + 1);
      let hasSlot = false;
      const holdSlot = (holds: boolean) => {
        if (holds !== hasSlot) usedSlots += holds ? 1 : -1;
        hasSlot = holds;
      };
      holdSlot(true);
      const began = Date.now();
      const check = () => {
        const hadAllSlots = network === 'fast';
        network = [...running.keys()].some(isReceiving) ? 'slow' : 'fast';
        if (isReceiving(owner) && Date.now() - began < RECEIVING_TIMEOUT_MS) return holdSlot(true);
        if (network === 'slow' || hadAllSlots) silent.add(owner);
        holdSlot(false);
        void startMore();
      };
      const clock = setInterval(check, TIMEOUT_MS);
      try {
        await task(item);
      } catch {
        failed += 1;
      }
      clearInterval(clock);
      if (Date.now() - began < TIMEOUT_MS) network = 'fast';
      silent.delete(owner);
      running.set(owner, running.get(owner)! - 1);
      left -= 1;
      holdSlot(false);
      void startMore();
    }

    void startMore();
  });
}
