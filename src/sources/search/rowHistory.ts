import type { AddonStream } from '#/addons/addonTypes';
import { fileLineOf } from '#/addons/streams/sourceIdentity';

// An add-on that is asked again mostly lists what it had before, under new addresses. Whoever looks on sees the same rows.

interface RowHistory {
  key: string;
  arrivedAt: number;
  /** Where the row led until its add-on was asked again. */
  formerAddresses: readonly string[];
}

/** A row that is drawn so soon after it came fades in. */
const FRESH_MS = 800;

// Nothing in a stream names it for certain: two files of one torrent, or two copies of one row, look the same.
const histories = new WeakMap<AddonStream, RowHistory>();
let lastKey = 0;

function newHistory(arrivedAt: number): RowHistory {
  lastKey += 1;
  return { key: String(lastKey), arrivedAt, formerAddresses: [] };
}

/** Rows from elsewhere than a search come without an arrival. */
function historyOf(row: AddonStream): RowHistory {
  const history = histories.get(row) ?? newHistory(0);
  histories.set(row, history);
  return history;
}

const addressOf = ({ addonId, url }: AddonStream) => url && JSON.stringify([addonId, url]);
const wordsOf = (row: AddonStream) =>
  JSON.stringify([row.addonId, row.name, fileLineOf(row), row.infoHash, row.fileIdx]);

/** Each new row takes the place of the earlier one with its address, else of one with its words. */
export function noteArrival(rows: readonly AddonStream[], earlier: readonly AddonStream[], now: number): void {
  const left = new Set(earlier);
  for (const nameOf of [addressOf, wordsOf]) {
    const byName = new Map<string | undefined, AddonStream[]>();
    for (const row of left) {
      const name = nameOf(row);
      const alike = byName.get(name);
      if (alike) alike.push(row);
      else byName.set(name, [row]);
    }
    for (const row of rows) {
      const name = nameOf(row);
      const before = name && !histories.has(row) && byName.get(name)?.shift();
      if (!before) continue;
      left.delete(before);
      const { formerAddresses, ...history } = historyOf(before);
      const { url } = before;
      const isMoved = url !== undefined && url !== row.url;
      histories.set(row, { ...history, formerAddresses: isMoved ? [...formerAddresses, url] : formerAddresses });
    }
  }
  for (const row of rows) if (!histories.has(row)) histories.set(row, newHistory(now));
}

export const rowKey = (row: AddonStream): string => historyOf(row).key;
export const hasJustArrived = (row: AddonStream): boolean => Date.now() - historyOf(row).arrivedAt <= FRESH_MS;
export const wasListedAt = (row: AddonStream, address: string): boolean =>
  historyOf(row).formerAddresses.includes(address);
