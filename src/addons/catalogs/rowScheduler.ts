import type { CatalogRow } from '../addonTypes';

const ROWS_AT_A_TIME = 6;
/** A row that gets no data for this long no longer counts towards the limit, so that another one can start. */
const SILENT_AFTER_MS = 1000;
/** Replaces `SILENT_AFTER_MS` while data is arriving, since the network is then probably slow. */
const RECEIVING_TIMEOUT_MS = 10_000;
/** Limit until the network is known to be fast. On a slow one, more requests would only slow each other down. */
const SLOW_NETWORK_LIMIT = 2;

/**
 * Loads every row, six at a time, and counts the failures. The running rows are spread evenly among the add-ons.
 *
 * The limit is two unless the network is known to be fast. A row without a response stops counting towards the limit,
 * and its add-on loads no further row until it responds. No add-on ever has more than six rows running. `isReceiving`
 * returns whether data from an add-on is arriving right now. On a slow network, further rows wait for `whenVisible`,
 * which resolves when the screen is visible.
 */
export function scheduleRows(
  rows: readonly CatalogRow[],
  loadRow: (row: CatalogRow) => Promise<void>,
  isReceiving: (baseUrl: string) => boolean,
  whenVisible: () => Promise<void>,
): Promise<{ failed: number }> {
  const waiting = [...rows];
  const running = new Map<string, number>();
  const silent = new Set<string>();
  let network: 'unknown' | 'slow' | 'fast' = 'unknown';
  let usedSlots = 0;
  let left = rows.length;
  let failed = 0;

  /** The first row whose add-on has the fewest running rows. */
  function takeNext(): CatalogRow | undefined {
    let best = -1;
    let fewest = Number.POSITIVE_INFINITY;
    for (let at = 0; at < waiting.length && fewest > 0; at++) {
      const { baseUrl } = waiting[at]!;
      const count = running.get(baseUrl) ?? 0;
      if (count >= fewest || count >= ROWS_AT_A_TIME || silent.has(baseUrl)) continue;
      best = at;
      fewest = count;
    }
    return best < 0 ? undefined : waiting.splice(best, 1)[0];
  }

  return new Promise((resolve) => {
    async function startMore(): Promise<void> {
      if (left === 0) return resolve({ failed });
      if (network === 'slow') await whenVisible();
      while (usedSlots < (network === 'fast' ? ROWS_AT_A_TIME : SLOW_NETWORK_LIMIT)) {
        const row = takeNext();
        if (row === undefined) break;
        void run(row);
      }
    }

    async function run(row: CatalogRow): Promise<void> {
      const { baseUrl } = row;
      running.set(baseUrl, (running.get(baseUrl) ?? 0) + 1);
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
        if (isReceiving(baseUrl) && Date.now() - began < RECEIVING_TIMEOUT_MS) return holdSlot(true);
        // Until the network is known, only two rows run. An add-on that is merely slow then gets its other slots first.
        if (network === 'slow' || hadAllSlots) silent.add(baseUrl);
        holdSlot(false);
        void startMore();
      };
      const clock = setInterval(check, SILENT_AFTER_MS);
      try {
        await loadRow(row);
      } catch {
        failed += 1;
      }
      clearInterval(clock);
      if (Date.now() - began < SILENT_AFTER_MS) network = 'fast';
      silent.delete(baseUrl);
      running.set(baseUrl, running.get(baseUrl)! - 1);
      left -= 1;
      holdSlot(false);
      void startMore();
    }

    void startMore();
  });
}
