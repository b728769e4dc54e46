import { expect, test } from 'vitest';
import { createStorage } from '#/core/storage';
import { createMemoryStore } from '#/platform/storage/store';
import { deferred } from '../../../../tests/support/fakeBackend';
import { ENRICH_CACHE_MAX, ENRICH_TTL_MS, readEnrichCache, writeEnrichCache } from './enrichCache';
import { createHeroEnrichment } from './heroEnrichment';

test('entries are cached for a day, and the oldest are evicted', () => {
  const store = createStorage(createMemoryStore());
  const many = Object.fromEntries(Array.from({ length: ENRICH_CACHE_MAX }, (_, at) => [`tt${at}`, { logo: `${at}` }]));
  writeEnrichCache(store, { tt1000: { logo: 'old' } }, 0);
  writeEnrichCache(store, many, 10);
  expect(readEnrichCache(store, ['tt1000', 'tt5'], 9 + ENRICH_TTL_MS)).toEqual({ tt5: { logo: '5' } });
  expect(readEnrichCache(store, ['tt5'], 10 + ENRICH_TTL_MS)).toEqual({});
});

test('after a change of titles, the response for the old ones is cached but not shown', async () => {
  const responses = [deferred<Record<string, unknown>>(), deferred<Record<string, unknown>>()];
  const store = createStorage(createMemoryStore());
  let requests = 0;
  const hero = createHeroEnrichment({ storage: store, enrich: () => responses[requests++]!.promise, now: () => 0 });
  const runs = [hero.follow(['tt1']), hero.follow(['tt2'])];
  responses[0]!.resolve({ tt1: { logo: 'a' }, tt9: 'no entry' });
  await runs[0];
  expect(hero.store.getState()).toEqual({ entries: {}, isPending: true });
  responses[1]!.resolve({ tt2: { logo: 'b' } });
  await runs[1];
  expect(hero.store.getState()).toEqual({ entries: { tt2: { logo: 'b' } }, isPending: false });
  expect(readEnrichCache(store, ['tt1', 'tt9'], 1)).toEqual({ tt1: { logo: 'a' } });
});
