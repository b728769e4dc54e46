import type { Clock } from '#/core/clock';

export function createRandom(seed: number) {
  let state = seed;
  const next = () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 4294967296;
  };
  return {
    next,
    happens: (share: number) => next() < share,
    between: (low: number, high: number) => Math.floor(low + next() * (high - low + 1)),
    pick: <Value>(values: readonly Value[]): Value => values[Math.floor(next() * values.length)] as Value,
  };
}

export type Random = ReturnType<typeof createRandom>;

interface Due {
  at: number;
  order: number;
  /** Null if cancelled. */
  run: (() => void) | null;
}

/** A simulated clock that runs timers in order without waiting, each together with the promises that depend on it. */
export function createSimulatedTime(start: number) {
  let now = start;
  let order = 0;
  /** A heap ordered by time. */
  const due: Due[] = [];
  const isBefore = (a: Due, b: Due) => a.at < b.at || (a.at === b.at && a.order < b.order);

  function add(entry: Due): void {
    let index = due.push(entry) - 1;
    while (index > 0) {
      const parent = (index - 1) >> 1;
      if (!isBefore(entry, due[parent]!)) break;
      due[index] = due[parent]!;
      index = parent;
    }
    due[index] = entry;
  }

  function takeFirst(): Due {
    const first = due[0]!;
    const last = due.pop()!;
    let index = 0;
    while (due.length > 0) {
      let child = 2 * index + 1;
      if (child + 1 < due.length && isBefore(due[child + 1]!, due[child]!)) child += 1;
      if (child >= due.length || !isBefore(due[child]!, last)) break;
      due[index] = due[child]!;
      index = child;
    }
    if (due.length > 0) due[index] = last;
    return first;
  }

  const clock: Clock = {
    now: () => now,
    after(ms, run) {
      const entry: Due = { at: now + ms, order: order++, run };
      add(entry);
      return () => {
        entry.run = null;
      };
    },
  };

  return {
    clock,
    async pass(ms: number): Promise<void> {
      const until = now + ms;
      for (;;) {
        // Runs pending promise callbacks before the next timer. No promise chain here has more than 20 steps.
        for (let link = 0; link < 20; link++) await null;
        if (!due[0] || due[0].at > until) break;
        const { at, run } = takeFirst();
        now = Math.max(now, at);
        run?.();
      }
      now = until;
    },
    /** Simulates a sleeping computer: timers that became due fire after it wakes. */
    sleep(ms: number): void {
      now += ms;
    },
  };
}
