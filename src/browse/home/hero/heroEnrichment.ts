import { createStore } from 'zustand/vanilla';
import type { CatalogItem } from '#/addons/addonTypes';
import type { CatalogService } from '#/addons/titles/catalogService';
import { createLatestRun } from '#/core/latestRun';
import type { KeyValueStorage } from '#/core/storage';
import { type EnrichEntries, enrichEntriesIn, readEnrichCache, writeEnrichCache } from './enrichCache';

interface HeroEnrichment {
  entries: EnrichEntries;
  isPending: boolean;
}

interface HeroEnrichmentServices {
  storage: Pick<KeyValueStorage, 'getJSON' | 'setJSON'>;
  enrich: CatalogService['enrichMetadata'];
  now(): number;
}

export const imdbIdsOf = (items: readonly CatalogItem[]): string[] =>
  items.map(({ imdb_id, id }) => imdb_id ?? id).filter((id) => /^tt\d/.test(id));

/** Logos, backdrops and ratings of the hero's titles: cached ones first, then those from the backend. */
export function createHeroEnrichment({ storage, enrich, now }: HeroEnrichmentServices) {
  const store = createStore<HeroEnrichment>(() => ({ entries: {}, isPending: false }));
  const latest = createLatestRun();

  return {
    store,
    async follow(ids: readonly string[]): Promise<void> {
      const isLatest = latest.begin();
      const kept = readEnrichCache(storage, ids, now());
      store.setState(({ entries }) => ({ entries: { ...kept, ...entries }, isPending: ids.length > 0 }));
      if (ids.length === 0) return;
      const found = enrichEntriesIn(await enrich(ids));
      writeEnrichCache(storage, found, now());
      if (!isLatest()) return;
      store.setState(({ entries }) => ({ entries: { ...entries, ...found }, isPending: false }));
    },
    end: latest.end,
  };
}
