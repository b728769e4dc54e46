import { afterEach, expect, test, vi } from 'vitest';
import type { AddonMeta } from '#/addons/addonTypes';
import { type CatalogService, createCatalogService } from '#/addons/titles/catalogService';
import { createStorage, storage } from '#/core/storage';
import { createMemoryStore } from '#/platform/storage/store';
import { createSimulatedTime } from '../../../tests/simulation/simulatedTime';
import { airedEpisodeCount } from '../titles/libraryRows';
import { firstAiredYear } from '../titles/titleText';
import { buildEpisodeAvailabilitySummary } from './episodeAvailability';
import { createSeriesEpisodeCache, getCachedSeriesFacts } from './seriesEpisodeCache';
import { followedSeriesIds } from './useEpisodeSignals';

afterEach(() => void vi.useRealTimers());

const MINUTE = 60_000;
const series = (...episodes: number[]): AddonMeta => ({
  id: 'tt7',
  name: 'Show',
  status: 'Ended',
  videos: episodes.map((episode) => ({ id: `${episode}`, season: 1, episode })),
});

function setUp() {
  const { clock, pass } = createSimulatedTime(Date.parse('2026-03-10T12:00:00Z'));
  const storage = createStorage(createMemoryStore());
  let asked = 0;
  let sources = 'one';
  let isSlowdownNeeded = true;
  let respond: () => AddonMeta | null = () => null;
  const respondAndCount = async () => {
    asked += 1;
    return respond();
  };
  return {
    pass,
    storage,
    open: (getMetadata: CatalogService['getMetadataOrThrow'] = respondAndCount) =>
      createSeriesEpisodeCache({
        storage,
        clock,
        getMetadata,
        getMetadataSources: () => sources,
        isSlowdownNeeded: () => isSlowdownNeeded,
      }),
    endSlowdown() {
      isSlowdownNeeded = false;
    },
    changeAddons() {
      sources = 'another';
    },
    respondWith(next: () => AddonMeta | null) {
      respond = next;
    },
    asked: () => asked,
  };
}

test('a list is fetched once in half an hour, kept when the next request fails, and stored for a month', async () => {
  const { pass, open, respondWith, asked } = setUp();
  const cache = open();
  respondWith(() => series(1, 2));
  expect(await Promise.all([cache.load('tt7'), cache.load('tt7')])).toHaveLength(2);
  await pass(29 * MINUTE);
  expect(await cache.load('tt7')).toHaveLength(2);
  expect(asked()).toBe(1);

  await pass(2 * MINUTE);
  respondWith(() => {
    throw new Error('offline');
  });
  await expect(cache.load('tt7')).rejects.toThrow('offline');
  respondWith(() => null);
  expect(await cache.load('tt7')).toHaveLength(2);
  expect(cache.peek('tt7')).toMatchObject({ name: 'Show', status: 'Ended' });

  await pass(29 * 24 * 60 * MINUTE);
  expect(open().peek('tt7')?.videos).toHaveLength(2);
  await pass(2 * 24 * 60 * MINUTE);
  expect(open().peek('tt7')).toBeUndefined();
});

test('a list that is stale in the metadata cache is refreshed before it is used, even if an add-on fails', async () => {
  const { pass, open } = setUp();
  let listed = series(1);
  let isDown = false;
  const installed: string[] = [];
  const { getMetadataOrThrow } = createCatalogService({
    addons: {
      resolveMeta: async () => (isDown ? Promise.reject(new Error('away')) : listed),
      metaCacheHints: () => ({ staleRevalidate: 86_400, staleError: 86_400 }),
      getInstalledAddons: () => installed,
    },
    profiles: { getActiveProfileIsKid: () => false },
  } as never);
  const cache = open(getMetadataOrThrow);
  vi.useFakeTimers({ toFake: ['Date'] });
  expect(await cache.load('tt7')).toHaveLength(1);
  listed = series(1, 2);
  await pass(60 * MINUTE);
  vi.setSystemTime(Date.now() + 60 * MINUTE);
  isDown = true;
  await expect(cache.load('tt7')).rejects.toThrow();
  expect(cache.peek('tt7')?.videos).toHaveLength(1);
  isDown = false;
  expect(await cache.load('tt7')).toHaveLength(2);
});

test('only urgent lists load at once, and failed ones are repeated slowly', async () => {
  const { pass, open, respondWith, asked, endSlowdown } = setUp();
  const cache = open();
  const ids = Array.from({ length: 24 }, (_, at) => `tt${at + 1}`);
  const held = () => ids.filter((id) => cache.peek(id)).length;
  const shown: number[] = [];
  const load = () =>
    void cache.loadMany(
      ids,
      (index) => index < 12,
      () => true,
      () => shown.push(held()),
    );
  respondWith(() => {
    throw new Error('429');
  });
  load();
  await pass(1000);
  expect(asked()).toBe(12);
  respondWith(() => series(1));
  await pass(MINUTE / 2);
  expect(asked()).toBe(18);
  await pass(2 * MINUTE);
  expect(shown).toEqual([0, 6, 12, 24]);

  await pass(60 * MINUTE);
  let before = asked();
  load();
  await pass(10 * MINUTE);
  expect(asked() - before).toBe(12);

  endSlowdown();
  await pass(24 * 60 * MINUTE);
  before = asked();
  load();
  for (let second = 0; second < 3; second++) await pass(1000);
  expect(asked() - before, 'no add-on may be limited').toBe(24);
  expect(shown.slice(-2)).toEqual([24, 24]);
});

test('a series that no add-on knew is no longer known once the add-ons have changed', async () => {
  const { pass, open, changeAddons } = setUp();
  const cache = open();
  const known: boolean[] = [];
  const look = async () => {
    const isUrgent = (_: number, isKnown: boolean) => known.push(isKnown) > 0;
    void cache.loadMany(
      ['tt7'],
      isUrgent,
      () => true,
      () => {},
    );
    await pass(1000);
  };
  await look();
  await look();
  changeAddons();
  await look();
  expect(known).toEqual([false, true, false]);
});

test('the list of a downloaded series is written at once, even if it was loaded just before', async () => {
  const { open, respondWith } = setUp();
  respondWith(() => series(1, 2));
  const cache = open();
  await cache.load('tt7');
  expect(open().peek('tt7')).toBeUndefined();
  await cache.store('tt7');
  expect(open().peek('tt7')?.videos).toHaveLength(2);
});

test.each([
  ['no dates, all episodes are released', [], { next: 2, out: 3, year: null }],
  ['a date for the first episode only, the others are not', ['2026-01-01'], { next: undefined, out: 1, year: 2026 }],
  [
    'no date between released episodes, all are',
    ['2026-01-01', undefined, '2026-02-01'],
    { next: 2, out: 3, year: 2026 },
  ],
])('in a series with %s', async (_, dates, received) => {
  const { open, respondWith } = setUp();
  const listed = series(1, 2, 3).videos!.map((video, at) => ({ ...video, released: dates[at] }));
  respondWith(() => ({ ...series(), videos: listed }));
  const videos = await open().load('tt7');
  const watched = { imdbId: 'tt7', season: 1, episode: 1, progress: 100, watchedAt: '2026-03-01T00:00:00Z' };
  const { nextEpisode, newEpisodeCount } = buildEpisodeAvailabilitySummary('tt7', videos, [watched]);
  expect({ next: nextEpisode?.episode, out: airedEpisodeCount(videos), year: firstAiredYear(videos) }).toEqual(
    received,
  );
  expect(newEpisodeCount).toBe(0);
});

test('without a date, the first episode of a season counts as released, but no episode 0 and not the last one', async () => {
  const { open, respondWith } = setUp();
  const dates = { '1:1': '2026-01-01', '1:2': '2026-01-08', '2:2': '2026-03-09' };
  const listed = ['1:0', '1:1', '1:2', '1:3', '2:1', '2:2'].map((id) => {
    const [season, episode] = id.split(':').map(Number);
    return { id, name: id, season, episode, released: dates[id as keyof typeof dates] };
  });
  respondWith(() => ({ ...series(), videos: listed }));
  const videos = await open().load('tt7');
  const watched = { imdbId: 'tt7', season: 1, episode: 2, progress: 100, watchedAt: '2026-03-01T00:00:00Z' };
  const { nextEpisode } = buildEpisodeAvailabilitySummary('tt7', videos, [watched]);
  expect([nextEpisode, airedEpisodeCount(videos)]).toMatchObject([{ season: 2, episode: 1, title: '2:1' }, 4]);
});

test.each([
  ['tt1000001', ['1:1', '2:1']],
  ['own:7', ['1:1', '2:1', '1:1']],
])("%s has its own episodes with IMDb's numbers, even if the add-on counts them through", async (id, numbers) => {
  const { open, respondWith } = setUp();
  const ids = ['tt1000001:1:1', 'tt1000001:2:1', 'tt2000002:1:1'];
  respondWith(() => ({ ...series(), videos: ids.map((id, at) => ({ id, season: 1, episode: at + 1 })) }));
  expect((await open().load(id)).map(({ season, episode }) => `${season}:${episode}`)).toEqual(numbers);
});

test('a list with a future date is used, and fetched again', async () => {
  const { storage: ofDevice, open, respondWith, asked } = setUp();
  const { videos } = series(1);
  ofDevice.setJSON('kinzo.episodeCache.v1', { tt7: { videos, ts: Date.parse('2027-01-01') } });
  const cache = open();
  expect(cache.peek('tt7')?.videos).toHaveLength(1);
  respondWith(() => series(1, 2));
  expect([await cache.load('tt7'), await cache.load('tt7')]).toMatchObject([{ length: 2 }, { length: 2 }]);
  expect(asked()).toBe(1);
});

test('an unknown series is fetched again after half an hour, also across restarts, or after the add-ons change', async () => {
  const { pass, open, respondWith, asked, changeAddons } = setUp();
  const cache = open();
  const load = (from = cache) => from.load('tt7', { background: true });
  expect([await load(), await load()]).toEqual([[], []]);
  await pass(10_000);
  const afterRestart = open();
  expect(await load(afterRestart)).toEqual([]);
  expect(asked()).toBe(1);
  await pass(30 * MINUTE);
  await load(afterRestart);
  expect(asked()).toBe(2);
  changeAddons();
  respondWith(() => series(1, 2));
  expect(await load(afterRestart)).toHaveLength(2);
});

test('the number of released episodes is unknown if the list is empty', () => {
  storage.setJSON('kinzo.episodeCache.v1', { tt7: { videos: [], ts: Date.now(), status: 'Ended' } });
  expect(getCachedSeriesFacts('tt7')).toEqual({ airedEpisodes: null, ended: true });
});

test('the series watched last come first, and saved series are only included on request', () => {
  const watched = Array.from({ length: 61 }, (_, index) => ({
    imdbId: `tt${100 + index}`,
    type: 'series' as const,
    season: 1,
    episode: 1,
    watchedAt: new Date(Date.UTC(2026, 0, 1 + index)).toISOString(),
  }));
  const followed = followedSeriesIds(watched, ['tt100', '', 'tt5', 'tt6']);
  expect([followed[0], ...followed.slice(-3), followed.length]).toEqual(['tt160', 'tt100', 'tt5', 'tt6', 63]);
  expect(followedSeriesIds(watched)).toEqual(followed.slice(0, 60));
});
