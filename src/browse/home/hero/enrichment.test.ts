import { expect, test } from 'vitest';
import { createStorage } from '#/core/storage';
import { createMemoryStore } from '#/platform/storage/store';
import { later } from '../../../../tests/support/fakeBackend';
import { ENRICH_CACHE_MAX, ENRICH_TTL_MS, readEnrichCache, writeEnrichCache } from './enrichCache';
import { createHeroEnrichment } from './heroEnrichment';

test('what the backend adds to a title is kept for a day, and the oldest makes room', () => {
  const store = createStorage(createMemoryStore());
  const many = Object.fromEntries(Array.from({ length: ENRICH_CACHE_MAX }, (_, at) => [`tt${at}`, { logo: `${at}` }]));
  writeEnrichCache(store, { tt1000: { logo: 'old' } }, 0);
  writeEnrichCache(store, many, 10);
  expect(readEnrichCache(store, ['tt1000', 'tt5'], 9 + ENRICH_TTL_MS)).toEqual({ tt5: { logo: '5' } });
  expect(readEnrichCache(store, ['tt5'], 10 + ENRICH_TTL_MS)).toEqual({});
});

test('other titles in the hero: the answer for the first ones is kept for later and changes nothing now', async () => {
  const responses = [later<Record<string, unknown>>(), later<Record<string, unknown>>()];
  const store = createStorage(createMemoryStore());
  let asked = 0;
  const hero = createHeroEnrichment({ storage: store, enrich: () => responses[asked++]!.promise, now: () => 0 });
  const runs = [hero.follow(['tt1']), hero.follow(['tt2'])];
  responses[0]!.resolve({ tt1: { logo: 'a' }, tt9: 'no entry' });
  await runs[0];
  expect(hero.store.getState()).toEqual({ entries: {}, isPending: true });
  responses[1]!.resolve({ tt2: { logo: 'b' } });
  await runs[1];
  expect(hero.store.getState()).toEqual({ entries: { tt2: { logo: 'b' } }, isPending: false });
  expect(readEnrichCache(store, ['tt1', 'tt9'], 1)).toEqual({ tt1: { logo: 'a' } });
});
