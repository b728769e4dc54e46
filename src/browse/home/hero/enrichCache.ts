import { isFresh } from '#/core/caching';
import type { KeyValueStorage } from '#/core/storage';
import { isRecord } from '#/core/values/records';

/** The backend's additional data about a title. */
export interface EnrichEntry {
  logo?: string | null;
  backdrop?: string | null;
  /** A rating from 0 to 10. */
  tmdb?: { value?: number } | null;
}

/** Entries by IMDb id. */
export type EnrichEntries = Readonly<Record<string, EnrichEntry>>;

const ENRICH_CACHE_KEY = 'kinzo.enrich.v1';
export const ENRICH_TTL_MS = 24 * 60 * 60 * 1000;
export const ENRICH_CACHE_MAX = 400;

interface Kept {
  /** When the entry was stored, in epoch milliseconds. */
  at: number;
  entry: EnrichEntry;
}

type Store = Pick<KeyValueStorage, 'getJSON' | 'setJSON'>;

const isKept = (value: unknown): value is Kept =>
  isRecord(value) && typeof value.at === 'number' && isRecord(value.entry);

function keptIn(store: Store): Map<string, Kept> {
  const stored = store.getJSON(ENRICH_CACHE_KEY);
  const entries = Object.entries(isRecord(stored) ? stored : {});
  return new Map(entries.filter((entry): entry is [string, Kept] => isKept(entry[1])));
}

export function readEnrichCache(store: Store, ids: readonly string[], now: number): EnrichEntries {
  const kept = keptIn(store);
  const fresh = ids.flatMap((id) => {
    const { at, entry } = kept.get(id) ?? {};
    return at !== undefined && entry && isFresh(at, ENRICH_TTL_MS, now) ? [[id, entry] as const] : [];
  });
  return Object.fromEntries(fresh);
}

export function writeEnrichCache(store: Store, entries: EnrichEntries, at: number): void {
  const added = Object.entries(entries);
  if (added.length === 0) return;
  const kept = keptIn(store);
  for (const [id, entry] of added) kept.set(id, { at, entry });
  const newest = [...kept].sort(([, a], [, b]) => b.at - a.at).slice(0, ENRICH_CACHE_MAX);
  store.setJSON(ENRICH_CACHE_KEY, Object.fromEntries(newest));
}

/** Drops invalid entries from the backend's response. */
export function enrichEntriesIn(response: Readonly<Record<string, unknown>>): EnrichEntries {
  return Object.fromEntries(
    Object.entries(response).filter((pair): pair is [string, EnrichEntry] => isRecord(pair[1])),
  );
}
