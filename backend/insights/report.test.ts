import { expect, test } from 'vitest';
import type { KnownTitle } from '../metadata/titles';
import type { HistoryRow } from '../sync/historyRow';
import { insightsReport } from './report';

const viewing = (mediaId: string, ...checkpoints: [at: string, activeSeconds: number][]) => ({
  mediaId,
  mediaType: 'movie',
  title: mediaId,
  season: null,
  episode: null,
  platform: 'android',
  checkpoints: checkpoints.map(([at, activeSeconds]) => ({ startedAt: Date.parse(at), activeSeconds })),
});

const info = {
  range: 'month' as const,
  now: Date.parse('2026-03-03T09:00:00Z'),
  viewings: [
    viewing('tt1', ['2026-03-01T03:00:00Z', 600]),
    viewing('tt2', ['2026-03-02T10:30:00Z', 100], ['2026-03-02T11:30:00Z', 200]),
  ],
  history: [],
  titles: [],
};

test.each([
  ['America/New_York', [0, 300, 0], 1, { weekday: 0, block: 2 }],
  ['UTC', [600, 300, 0], 2, { weekday: 6, block: 1 }],
  ['Pacific/Auckland', [600, 100, 200], 3, { weekday: 6, block: 5 }],
])('in %s every checkpoint counts for its local day and hour', (timeZone, days, streak, peak) => {
  expect(insightsReport({ ...info, timeZone })).toMatchObject({
    dailyActivity: days.map((seconds) => ({ seconds })),
    currentStreakDays: streak,
    rhythmPeak: peak,
  });
});

test.each([
  ['month', 'UTC', '2026-03-03T09:00:00Z', 1],
  ['month', 'UTC', '2026-03-31T20:00:00Z', 7],
  ['month', 'Pacific/Auckland', '2026-03-31T20:00:00Z', 4],
  ['year', 'UTC', '2027-02-03T09:00:00Z', 1],
] as const)('a %s in %s is compared with the previous one up to the same time: %s', (range, timeZone, now, seconds) => {
  const earlier = viewing('tt1', ['2026-02-03T08:00:00Z', 1], ['2026-02-03T09:30:00Z', 2], ['2026-02-28T19:30:00Z', 4]);
  const report = insightsReport({ ...info, range, timeZone, now: Date.parse(now), viewings: [earlier] });
  expect(report.previousTotalActiveSeconds).toBe(seconds);
});

test.each([
  ['Orchard 20:00 40, Orchard 20:55 40', 'Orchard', 80],
  ['Orchard 20:00 40, Orchard 20:56 50', 'Orchard', 50],
  ['Orchard 20:00 40, Harbour 20:40 5, Orchard 20:45 40, Harbour 21:25 70', 'Orchard', 80],
  // Two devices at the same time
  ['Orchard 20:00 60, Orchard 20:10 20, Orchard 20:30 40', 'Orchard', 70],
])('the longest sitting of %s minutes', (watched, title, minutes) => {
  const viewings = watched.split(', ').map((one) => {
    const [name = '', at, length] = one.split(' ');
    return viewing(name, [`2026-03-01T${at}:00Z`, Number(length) * 60]);
  });
  const { longestSession } = insightsReport({ ...info, timeZone: 'UTC', viewings });
  expect(longestSession).toEqual({ title, seconds: minutes * 60 });
});

test('a series and its seasons in an anime catalogue count as one title', () => {
  const at = '2026-03-01T20:00:00Z';
  const watched = { progress: 5, currentTime: 60, watchedAt: at, updatedAt: at };
  const row: HistoryRow = { imdbId: 'tt1', type: 'series', title: 'Kite', poster: 'kite.jpg', ...watched };
  const viewings = ['kitsu:7', 'tt1', 'kitsu:8', 'kitsu:70'].map((id, index) =>
    viewing(id, [`2026-03-01T20:0${index}:00Z`, 60]),
  );
  const history = [{ ...row, animeRef: 'kitsu:7:12' }, { ...row, animeRef: 'kitsu:8:1' }, row];
  expect(insightsReport({ ...info, timeZone: 'UTC', viewings, history })).toMatchObject({
    topTitles: [
      { imdbId: 'tt1', title: 'Kite', seconds: 180, poster: 'kite.jpg' },
      { imdbId: 'kitsu:70', title: 'kitsu:70', seconds: 60 },
    ],
    longestSession: { title: 'Kite', seconds: 180 },
  });
});

test('a paused series is listed with its unfinished or next released episode, if there is one', () => {
  const row = (imdbId: string, episode: number, progress: number) =>
    ({
      imdbId,
      type: 'series',
      title: imdbId,
      season: 1,
      episode,
      progress,
      watchedAt: '2026-03-01T12:00:00Z',
    }) as HistoryRow;
  const episodes = ['2026-01-01', '2026-02-01', '2026-04-01'].map((released, at) => ({
    season: 1,
    episode: at + 1,
    released,
  }));
  const titles = ['tt1', 'tt2', 'tt3'].map((id) => ({ id, episodes, genres: ['Drama'] }) as KnownTitle);
  const history = [row('tt1', 1, 40), row('tt2', 1, 100), row('tt3', 1, 100), row('tt3', 2, 100)];
  history.push({ ...row('tt3', 0, 100), isMark: true });
  expect(insightsReport({ ...info, range: 'year', timeZone: 'UTC', history, titles })).toMatchObject({
    windowDays: 62,
    completedEpisodes: 3,
    pausedShows: [
      { imdbId: 'tt1', nextEpisode: 1, daysAgo: 2 },
      { imdbId: 'tt2', nextEpisode: 2 },
    ],
    topGenres: [{ genre: 'Drama', seconds: 900 }],
    longestSession: { title: 'tt1', seconds: 600 },
  });
});
