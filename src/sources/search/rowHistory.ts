import type { AddonStream } from '#/addons/addonTypes';
import { fileLineOf } from '#/addons/streams/sourceIdentity';

// Repeated requests to an add-on mostly return the same rows with new URLs. This module recognizes them, so that the
// list stays stable.

interface RowHistory {
  key: string;
  arrivedAt: number;
  /** The row's URLs from earlier responses. */
  formerUrls: readonly string[];
}

/** A row fades in if it is rendered within this time of its arrival. */
const FRESH_MS = 800;

// Keyed by object, since streams have no unique id: two files of a torrent, or two copies of a row, look the same.
const histories = new WeakMap<AddonStream, RowHistory>();
let lastKey = 0;

function newHistory(arrivedAt: number): RowHistory {
  lastKey += 1;
  return { key: String(lastKey), arrivedAt, formerUrls: [] };
}

/** Rows that don't come from a search have no arrival time. */
function historyOf(row: AddonStream): RowHistory {
  const history = histories.get(row) ?? newHistory(0);
  histories.set(row, history);
  return history;
}

const addressOf = ({ addonId, url }: AddonStream) => url && JSON.stringify([addonId, url]);
const wordsOf = (row: AddonStream) =>
  JSON.stringify([row.addonId, row.name, fileLineOf(row), row.infoHash, row.fileIdx]);

/** A row that is found again, by URL or else by its text, keeps its key and arrival time. */
export function recordArrivals(rows: readonly AddonStream[], earlier: readonly AddonStream[], now: number): void {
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
      const { formerUrls, ...history } = historyOf(before);
      const { url } = before;
      const isMoved = url !== undefined && url !== row.url;
      histories.set(row, { ...history, formerUrls: isMoved ? [...formerUrls, url] : formerUrls });
    }
  }
  for (const row of rows) if (!histories.has(row)) histories.set(row, newHistory(now));
}

export const rowKey = (row: AddonStream): string => historyOf(row).key;
export const hasJustArrived = (row: AddonStream): boolean => Date.now() - historyOf(row).arrivedAt <= FRESH_MS;
export const wasListedAt = (row: AddonStream, address: string): boolean => historyOf(row).formerUrls.includes(address);
