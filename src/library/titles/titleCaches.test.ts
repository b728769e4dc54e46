import { expect, test } from 'vitest';
import type { AddonMeta } from '#/addons/addonTypes';
import { createStorage } from '#/core/storage';
import { createMemoryStore } from '#/platform/storage/store';
import { createListeners } from '#/platform/subscription';
import { createSimulatedTime } from '../../../tests/simulation/simulatedTime';
import { cardImdbId, type FinishableCard, isCardFinished, needsImdbResolve } from './cardFinished';
import { createImdbResolver, type ImdbResolveRequest } from './imdbResolver';
import { createTitleMetaCache } from './titleMetaCache';

const DAY = 24 * 60 * 60 * 1000;

test('names are requested once, in groups; unknown titles again after the add-ons change, failed ones after a reconnect', async () => {
  const storage = createStorage(createMemoryStore());
  const TITLES = 1000;
  const asked: string[] = [];
  const getMetadata = async (type: string, id: string): Promise<AddonMeta | null> => {
    asked.push(id);
    if (id === 'tt3') throw new Error('offline');
    return id === 'tt2' ? null : { id, type, name: `Name of ${id}`, releaseInfo: '2014–', runtime: '1h 30min' };
  };
  let addons = {};
  const reached = createListeners('test');
  const backendOnline = { subscribe: reached.add };
  const open = () => createTitleMetaCache({ storage, getMetadata, getInstalledAddons: () => addons, backendOnline });
  const titles = Array.from({ length: TITLES }, (_, index) => ({ type: 'movie', imdbId: `tt${index}` }));

  const cache = open();
  let steps = 0;
  await cache.fetchMissing(
    titles,
    () => steps < 2,
    () => void steps++,
  );
  expect(asked).toHaveLength(12);
  expect(open().peek('tt0')).toBeUndefined();

  await cache.fetchMissing(
    titles,
    () => true,
    () => {},
  );
  expect([asked.length, new Set(asked).size]).toEqual([TITLES, TITLES]);
  expect(open().peek('tt0')).toEqual({ name: 'Name of tt0', year: 2014, runtimeMinutes: 90 });
  expect(Object.keys(open().entriesOf(titles))).toHaveLength(TITLES - 2);
  expect(Object.keys(cache.entriesOf(titles.slice(0, 5)))).toEqual(['tt0', 'tt1', 'tt4']);

  const askedAgain = async () => {
    asked.length = 0;
    for (const _ of [1, 2]) {
      await cache.fetchMissing(
        titles,
        () => true,
        () => {},
      );
    }
    return asked;
  };
  expect(await askedAgain()).toEqual([]);
  addons = {};
  expect(await askedAgain()).toEqual(['tt2', 'tt3']);
  reached.emit();
  expect(await askedAgain()).toEqual(['tt3']);
});

function setUpResolver() {
  const { clock, pass } = createSimulatedTime(1_000_000);
  const storage = createStorage(createMemoryStore());
  const batches: string[][] = [];
  let respond = (request: ImdbResolveRequest): unknown => ({ ...request, status: 'resolved', imdbId: 'tt1234567' });
  const fetchBatch = async (items: readonly ImdbResolveRequest[]) => {
    batches.push(items.map(({ id }) => id));
    return items.map(respond);
  };
  return {
    pass,
    batches,
    open: () => createImdbResolver({ storage, clock, fetchBatch }),
    respondWith(next: typeof respond) {
      respond = next;
    },
  };
}

test('keep corrects the name from another add-on, and adds the year', () => {
  const storage = createStorage(createMemoryStore());
  const rest = {
    getMetadata: async () => null,
    getInstalledAddons: () => ({}),
    backendOnline: { subscribe: () => () => {} },
  };
  for (const meta of [{ name: 'Wrong' }, { name: 'Right' }, { name: 'Right', year: '2020' }]) {
    createTitleMetaCache({ storage, ...rest }).keep('tt1', { id: 'tt1', ...meta });
    expect(createTitleMetaCache({ storage, ...rest }).peek('tt1')?.name).toBe(meta.name);
  }
  expect(createTitleMetaCache({ storage, ...rest }).peek('tt1')?.year).toBe(2020);
});

test('the requests of many cards are sent in batches, and their results are cached', async () => {
  const { pass, batches, open } = setUpResolver();
  const resolver = open();
  let received = 0;
  resolver.subscribe(() => void received++);
  for (let index = 0; index < 150; index++) {
    resolver.request('anime', `kitsu:${index}`);
    resolver.request('series', `kitsu:${index}`);
  }
  resolver.request('series', 'x'.repeat(201));
  await pass(80);
  expect(batches.map(({ length }) => length)).toEqual([100]);
  await pass(80);
  expect([batches.map(({ length }) => length), received]).toEqual([[100, 50], 2]);
  expect([resolver.get('anime', 'kitsu:7'), resolver.get('movie', 'kitsu:7')]).toEqual(['tt1234567', undefined]);
  await pass(29 * DAY);
  expect(open().get('series', 'kitsu:7')).toBe('tt1234567');
  await pass(DAY);
  expect(open().get('series', 'kitsu:7')).toBeUndefined();
});

test('a title without an IMDb id is requested again after three days, a failed one after a minute', async () => {
  const { pass, batches, open, respondWith } = setUpResolver();
  const resolver = open();
  const ask = async (id: string) => {
    resolver.request('series', id);
    await pass(80);
    return resolver.get('series', id);
  };
  respondWith((request) => ({ ...request, status: 'unresolvable' }));
  expect([await ask('a:1'), await ask('a:1')]).toEqual([null, null]);
  await pass(3 * DAY);
  respondWith((request) => ({ ...request, status: 'resolved', imdbId: 'tt123' }));
  expect(await ask('a:1')).toBeUndefined();
  respondWith(() => {
    throw new Error('offline');
  });
  await pass(60_000);
  expect(await ask('a:1')).toBeUndefined();
  expect(await ask('a:1')).toBeUndefined();
  expect(batches).toHaveLength(3);
});

test.each<[string, FinishableCard, string | null, boolean]>([
  ['an IMDb id', { id: 'tt1234567' }, 'tt1234567', false],
  ['a field', { id: 'kitsu:1', imdb_id: 'tt1', imdbId: 'tt1234567' }, 'tt1234567', false],
  ['a hint', { id: 'kitsu:1', behaviorHints: { imdbId: 'tt1234567' } }, 'tt1234567', false],
  [
    'a link',
    {
      id: 'kitsu:1',
      links: [
        { category: 'Cast', url: 'https://imdb.com/title/tt7654321' },
        { category: 'IMDb', url: 'https://www.IMDB.com/title/tt1234567/' },
      ],
    },
    'tt1234567',
    false,
  ],
  ['only a catalogue id', { id: 'kitsu:1' }, null, true],
  ['the id of a media server', { id: 'MediaServer:1' }, null, false],
  ['half an id', { id: 'kitsu:' }, null, false],
])('the IMDb id of a card with %s', (_, card, imdbId, needsResolve) => {
  expect([cardImdbId(card), needsImdbResolve(card)]).toEqual([imdbId, needsResolve]);
  expect(isCardFinished(new Set(['tt1234567']), card, 'tt1234567')).toBe(true);
  expect(isCardFinished(new Set([card.id]), card)).toBe(true);
  expect(isCardFinished(new Set(['tt0000000']), card, 'tt1234567')).toBe(false);
});
