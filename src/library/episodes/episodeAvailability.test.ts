import { afterEach, expect, test, vi } from 'vitest';
import type { AddonVideo } from '#/addons/addonTypes';
import type { HistoryItem } from '../history/historyItem';
import { buildEpisodeAvailabilitySummary, type EpisodeSignal, episodeSignal } from './episodeAvailability';

afterEach(() => vi.unstubAllEnvs());

/** In the local time zone, as days are counted. */
const onDay = (day: number, hour = 12) => new Date(2026, 2, 10 + day, hour);
const NOW = onDay(0);

const out = (season: number, episode: number, day: number, hour?: number): AddonVideo => ({
  id: `${season}:${episode}`,
  season,
  episode,
  released: onDay(day, hour).toISOString(),
});
const seen = (season: number, episode: number, day: number): HistoryItem => ({
  imdbId: 'tt7',
  type: 'series',
  season,
  episode,
  progress: 100,
  duration: 1000,
  watchedAt: onDay(day).toISOString(),
});

const summaryOf = (videos: AddonVideo[], history: HistoryItem[], libraryAddedAt?: string) =>
  buildEpisodeAvailabilitySummary('tt7', videos, history, { now: NOW, libraryAddedAt });

const old = [3, 8].map((episode) => out(1, episode, -400));

test.each<[string, AddonVideo[], HistoryItem[], Partial<EpisodeSignal>, Partial<EpisodeSignal>?]>([
  ['two episodes since', [out(1, 9, -3), out(1, 10, -1)], [seen(1, 8, -9)], { kind: 'new-episodes', label: '2 new' }],
  ['one since', [out(1, 9, -3)], [seen(1, 8, -9)], { kind: 'new-episodes', label: 'New episode' }],
  [
    'one earlier on the day of the last visit',
    [out(1, 9, -9, 8)],
    [seen(1, 8, -9)],
    { kind: 'new-episodes', label: 'New episode' },
  ],
  [
    'a season since',
    [out(2, 1, -3), out(2, 2, -1)],
    [seen(1, 8, -9)],
    { kind: 'new-season', season: 2, count: 2, label: 'Season 2' },
    { kind: 'new-episodes', label: '2 new' },
  ],
  [
    'only the first episode of a season',
    [out(2, 1, -3)],
    [seen(1, 8, -9)],
    { kind: 'new-season', count: 1 },
    { kind: 'none' },
  ],
  ['one that is due tomorrow', [out(1, 9, 1, 1)], [seen(1, 8, -9)], { kind: 'upcoming', label: 'Tomorrow' }],
  ['one that is due later today', [out(1, 9, 0, 23)], [seen(1, 8, -9)], { kind: 'upcoming', label: 'Today' }],
  ['a special that is due this week', [out(0, 1, 3)], [seen(1, 8, -9)], { kind: 'upcoming', label: 'Fri' }],
  ['one in two months', [out(1, 9, 60)], [seen(1, 8, -9)], { kind: 'upcoming' }],
  ['one after more than two months', [out(1, 9, 61)], [seen(1, 8, -9)], { kind: 'none' }],
  ['a special that came out', [out(0, 1, -1)], [seen(1, 8, -9)], { kind: 'none' }],
  [
    'more than anybody counts',
    Array.from({ length: 100 }, (_, index) => out(1, 9 + index, -1)),
    [seen(1, 8, -9)],
    { kind: 'new-episodes', label: '99+ new' },
  ],
])('a series with %s', (_, videos, history, signal, withoutSeason = signal) => {
  const summary = summaryOf([...videos, ...old], history);
  expect(episodeSignal(summary, NOW)).toMatchObject(signal);
  expect(episodeSignal(summary, NOW, { suppressSeasonLabel: true })).toMatchObject(withoutSeason);
});

test('the next episode comes after the last one watched, never one that was skipped', () => {
  const videos = [...old, out(1, 9, -3), out(1, 10, -1)];
  expect(summaryOf(videos, [seen(1, 8, -9)]).nextEpisode).toMatchObject({ season: 1, episode: 9 });
  expect(summaryOf(videos, [seen(1, 8, -9), seen(1, 10, -9)]).nextEpisode).toBeUndefined();
});

test('a series that was saved and never watched begins at its start, and counts what came since', () => {
  const videos = [...old, out(3, 1, -1), out(3, 4, 0, 8)];
  const summary = summaryOf(videos, [], onDay(-1, 20).toISOString());
  expect(summary).toMatchObject({ newEpisodeCount: 2, isRecent: true, nextEpisode: { season: 1, episode: 3 } });
  expect(summary.newSeasonNumber).toBeUndefined();
  expect(summaryOf(videos, []).newEpisodeCount).toBe(0);
});

test.each([
  ['America/Los_Angeles', '2026-03-11', 'Tomorrow'],
  ['America/Los_Angeles', '2026-03-20T00:00:00.000Z', 'Mar 20'],
  ['America/Los_Angeles', '2026-03-11T02:00:00Z', 'Today'],
  ['Asia/Kolkata', '2026-03-10T20:00:00Z', 'Tomorrow'],
  ['Pacific/Auckland', '2026-03-11', 'Tomorrow'],
  ['Pacific/Auckland', '9999-12-31T23:59:59Z', undefined],
])('on 10 March in %s, what comes out on %s is told as %s', (zone, released, label) => {
  vi.stubEnv('TZ', zone);
  const now = new Date(2026, 2, 10, 12);
  const summary = buildEpisodeAvailabilitySummary('tt7', [{ ...out(1, 9, 0), released }], [], { now });
  expect(episodeSignal(summary, now)).toMatchObject(label ? { kind: 'upcoming', label } : { kind: 'none' });
});

test('west of Greenwich an episode without a time is new to whoever watched the one before on its day', () => {
  vi.stubEnv('TZ', 'America/Los_Angeles');
  const videos = [...old, { ...out(1, 9, 0), released: '2026-03-10' }];
  const summary = buildEpisodeAvailabilitySummary('tt7', videos, [seen(1, 8, 0)], { now: onDay(0, 20) });
  expect(summary).toMatchObject({ newEpisodeCount: 1, nextEpisode: { episode: 9 } });
});
