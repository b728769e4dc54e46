import { expect, test } from 'vitest';
import type { AddonMeta } from '#/addons/addonTypes';
import { createStorage } from '#/core/storage';
import { createMemoryStore } from '#/platform/storage/store';
import { createSimulatedTime } from '../../../tests/simulation/simulatedTime';
import { createSeriesEpisodeCache } from './seriesEpisodeCache';
import { followedSeries } from './useEpisodeSignals';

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
  let answer: () => AddonMeta | null = () => null;
  const getMetadata = async () => {
    asked += 1;
    return answer();
  };
  return {
    pass,
    open: () => createSeriesEpisodeCache({ storage, clock, getMetadata }),
    answerWith(next: () => AddonMeta | null) {
      answer = next;
    },
    asked: () => asked,
  };
}

test('a list is asked for once in half an hour, survives silence and failures, and is kept for a week', async () => {
  const { pass, open, answerWith, asked } = setUp();
  const cache = open();
  answerWith(() => series(1, 2));
  expect(await Promise.all([cache.load('tt7'), cache.load('tt7')])).toHaveLength(2);
  await pass(29 * MINUTE);
  expect(await cache.load('tt7')).toHaveLength(2);
  expect(asked()).toBe(1);

  await pass(2 * MINUTE);
  answerWith(() => {
    throw new Error('offline');
  });
  await expect(cache.load('tt7')).rejects.toThrow('offline');
  answerWith(() => null);
  expect(await cache.load('tt7')).toHaveLength(2);
  expect(cache.peek('tt7')).toMatchObject({ name: 'Show', status: 'Ended' });

  await pass(6 * 24 * 60 * MINUTE);
  expect(open().peek('tt7')?.videos).toHaveLength(2);
  await pass(2 * 24 * 60 * MINUTE);
  expect(open().peek('tt7')).toBeUndefined();
});

test('that nobody knows a series is remembered as well', async () => {
  const { pass, open, asked } = setUp();
  const cache = open();
  expect(await cache.load('tt7')).toEqual([]);
  await pass(29 * MINUTE);
  await cache.load('tt7');
  expect(asked()).toBe(1);
});

test('the series watched last are followed first, and sixty in all', () => {
  const watched = Array.from({ length: 59 }, (_, index) => ({
    ...{ imdbId: `tt${100 + index}`, type: 'series' as const, season: 1, episode: 1 },
    watchedAt: new Date(Date.UTC(2026, 0, 1 + index)).toISOString(),
  }));
  const followed = followedSeries(watched, ['tt100', '', 'tt5', 'tt6']);
  expect([followed[0], followed.at(-1), followed.length]).toEqual(['tt158', 'tt5', 60]);
});
