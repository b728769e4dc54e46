import { beforeEach, expect, test, vi } from 'vitest';
import { aboutTextRows, aboutTiles, budgetBars } from './aboutInfo';
import { type DetailsExtra, detailsExtraOutcome, visibleTrailers } from './detailsExtra';
import {
  cellBand,
  type EpisodeRating,
  episodeRatingsOutcome,
  ratedEpisodeTarget,
  ratedSeasons,
  ratingsLayout,
  ratingTooltip,
} from './episodeRatings';
import { aboutMoney, factLine, statusLine } from './factFormats';
import { createDetailsExtraLoader, DETAILS_EXTRA_CACHE_MAX, DETAILS_EXTRA_TTL_MS } from './loadDetailsExtra';
import { createEpisodeRatingsLoader } from './loadEpisodeRatings';

const TODAY = '2026-03-03';

function extraOf(fields: object): DetailsExtra {
  const outcome = detailsExtraOutcome(200, { success: true, data: { tmdbId: 1, ...fields } });
  if (outcome.kind !== 'ok') throw new Error(outcome.kind);
  return outcome.data;
}

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));

test.each([
  [null, null, { kind: 'failed', reason: 'network' }],
  [404, { success: true, data: null }, { kind: 'failed', reason: 'http_404' }],
  [200, { success: true, data: null }, { kind: 'none' }],
  [200, { success: true }, { kind: 'failed', reason: 'bad_shape' }],
  [200, { success: true, data: { tmdbId: '1' } }, { kind: 'failed', reason: 'bad_shape' }],
])('a response %s with %j', (status, body, outcome) => expect(detailsExtraOutcome(status, body)).toEqual(outcome));

test('fields of the wrong kind count as missing', () => {
  const extra = extraOf({ status: {}, networks: 'One', creators: ['A', 7], counts: 3, trailers: [null, { key: 'k' }] });
  expect(extra).toMatchObject({ status: null, networks: [], creators: ['A'], counts: { seasons: null } });
  expect(visibleTrailers(extra.trailers, false, [])).toEqual([{ key: 'k', name: '' }]);
  expect([visibleTrailers(extra.trailers, true, []), visibleTrailers(extra.trailers, false, ['k'])]).toEqual([[], []]);
});

test('extra info is shared and cached for a day, for the latest titles; failures are not cached', async () => {
  let now = 0;
  const fetch = vi.fn(async () => ({ status: 200, data: { success: true, data: null } }));
  const load = createDetailsExtraLoader(fetch, () => now);
  const requestsOf = async (id: string) => {
    fetch.mockClear();
    await Promise.all([load('movie', id), load('movie', id)]);
    return fetch.mock.calls.length;
  };
  fetch.mockRejectedValueOnce(new Error('away'));
  expect([await requestsOf('a'), await requestsOf('a'), await requestsOf('a')]).toEqual([1, 1, 0]);
  now = DETAILS_EXTRA_TTL_MS;
  expect(await requestsOf('a')).toBe(1);
  for (let other = 0; other < DETAILS_EXTRA_CACHE_MAX; other++) await requestsOf(`tt${other}`);
  expect([await requestsOf('tt0'), await requestsOf('a')]).toEqual([0, 1]);
});

const aired = { firstAired: '2010-04-01', lastAired: '2015-05-19' };

test.each([
  [
    { type: 'series', extra: extraOf({ ...aired, certification: 'TV-14' }), seasonCount: 1 },
    'TV-14|2010-2015|1 season',
  ],
  [
    { type: 'series', extra: extraOf({ ...aired, running: true, counts: { seasons: 6 } }), seasonCount: 1 },
    '2010|6 seasons',
  ],
  [{ type: 'series', extra: null, year: '2010 – 2015' }, '2010-2015'],
  [{ type: 'series', extra: null, year: '2012–' }, '2012'],
  [
    { type: 'movie', extra: extraOf({ runtime: 135 }), runtimeMinutes: 90, genres: ['A', 'B', 'C', 'D'] },
    '2h 15m|A|B|C',
  ],
  [{ type: 'movie', extra: null, runtimeMinutes: 120 }, '2h'],
])('the fact line, case %#', (sources, line) => {
  expect(
    factLine(sources)
      .map(({ text }) => text)
      .join('|'),
  ).toBe(line);
});

test.each([
  [{ episode: 4, airDate: TODAY }, 'New episodes · next on Tue 3 Mar'],
  [{ episode: 1, airDate: '2027-03-04' }, 'New season on Thu 4 Mar 2027'],
  [{ episode: 4, airDate: '2026-03-02' }, 'Returning series'],
  [{ episode: 4, airDate: 'soon' }, 'Returning series'],
])('a returning series with the next episode %j', (nextEpisode, line) => {
  expect(statusLine(extraOf({ status: 'Returning Series', nextEpisode }), TODAY)).toBe(line);
});

test('amounts of money, and the revenue compared to the budget', () => {
  expect([150e6, 2.5e6, 1.23e9, 950, 0, -1].map(aboutMoney)).toEqual(['$150M', '$2.5M', '$1.2B', '$950', null, null]);
  expect(budgetBars(100e6, 250e6)).toMatchObject({
    budgetFraction: 0.4,
    revenueFraction: 1,
    line: 'Earned 2.5x its budget',
  });
  expect(budgetBars(100e6, 40e6)?.line).toBe('Earned 40 % of its budget');
  expect(aboutTextRows('movie', extraOf({ budget: 1e6, revenue: 2e6 }), null, null)).toEqual([]);
  expect(aboutTextRows('movie', extraOf({ budget: 1e6 }), null, null)).toEqual([['Budget', '$1M']]);
});

test('an ended series shows its end once, and its network with the logo of the same name', () => {
  const networkLogos = [
    { name: 'Other', logo: '/o.png' },
    { name: 'One', logo: '/1.png' },
  ];
  const extra = extraOf({ ...aired, status: 'Ended', networks: ['One'], networkLogos });
  expect(statusLine(extra, TODAY)).toBe('Ended in 2015');
  expect(aboutTiles('series', extra, TODAY, '45min').map(({ value, detail, logo }) => [value, detail ?? logo])).toEqual(
    [
      ['Ended', null],
      ['1 Apr 2010', null],
      ['19 May 2015', null],
      ['45 min', 'per episode'],
      ['One', '/1.png'],
    ],
  );
});

const rated = (more: Partial<EpisodeRating>) => ({
  episode: 2,
  name: 'Two',
  rating: 8.5,
  votes: 3,
  airDate: TODAY,
  ...more,
});

test.each([
  [{}, 'top', '8.5 (3 votes)'],
  [{ rating: 7.49 }, 'fair', '7.5 (3 votes)'],
  [{ rating: 6.49 }, 'low', '6.5 (3 votes)'],
  [{ votes: 2 }, 'none', 'not enough votes'],
  [{ airDate: '2026-03-04' }, 'none', 'airs 4 Mar 2026'],
  [{ airDate: null }, 'none', 'not aired yet'],
])('the cell of an episode with %j', (more, band, words) => {
  expect([cellBand(rated(more), TODAY), ratingTooltip(1, rated(more), TODAY)]).toEqual([
    band,
    `S1 E2 · Two · ${words}`,
  ]);
});

test('the grid contains the seasons with ratings, as a table if that is small enough', () => {
  const toCome = rated({ airDate: '2027-01-01' });
  const seasons = [
    { season: 1, episodes: [rated({}), toCome, {}] },
    { season: 2, episodes: [toCome] },
    { season: '3' },
  ];
  expect(ratedSeasons(episodeRatingsOutcome(200, { data: { seasons } }), TODAY)).toEqual({
    seasons: [{ season: 1, episodes: [rated({}), toCome] }],
  });
  const layouts = [Array(20).fill(20), Array(21).fill(20), [21]].map((counts) => ratingsLayout(counts, 20));
  expect(layouts).toEqual(['table', 'season', 'season']);
});

test('ratings are requested again after a failure, but not after an empty response', async () => {
  const fetch = vi.fn(async () => ({ status: 200, data: { data: { seasons: [] } } }));
  fetch.mockResolvedValueOnce({ status: 500, data: { data: { seasons: [] } } });
  const load = createEpisodeRatingsLoader(fetch);
  for (let visit = 0; visit < 3; visit++) expect(await load('tt1')).toBeNull();
  expect(fetch).toHaveBeenCalledTimes(2);
});

test.each([
  ['the same numbers within a week', ['13 Other', '10 The End'], 1],
  ['the same name, when the numbers are weeks apart', ['25 Other', '10 Near', '12 the end!'], 3],
  ['the nearest day, without such a name', ['25 Other', '15 Far', '11 Near'], 3],
  ['the numbers, when nothing is near', ['25 Other', '26 The End'], 1],
])('a cell means %s', (_, list, episode) => {
  const videos = list.map((line, index) => ({
    id: line,
    season: 1,
    episode: index + 1,
    released: `2020-01-${line.slice(0, 2)}T21:00:00Z`,
    name: line.slice(3),
  }));
  expect(ratedEpisodeTarget(1, 1, '2020-01-10', videos, 'The End')).toEqual({ season: 1, episode });
});
