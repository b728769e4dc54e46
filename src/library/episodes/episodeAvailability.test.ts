import { afterEach, expect, test, vi } from 'vitest';
import type { AddonVideo } from '#/addons/addonTypes';
import type { HistoryItem } from '../history/historyItem';
import { airedEpisodeCount } from '../titles/libraryRows';
import { buildEpisodeAvailabilitySummary, type EpisodeSignal, episodeSignal } from './episodeAvailability';
import { airedEpisodes } from './episodeHelpers';
import { episodeMarkItems } from './episodeMarkActions';

afterEach(() => vi.unstubAllEnvs());

/** A local time, since release days depend on the local time zone. */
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
  ['two new episodes', [out(1, 9, -3), out(1, 10, -1)], [seen(1, 8, -9)], { kind: 'new-episodes', label: '2 new' }],
  ['one new episode', [out(1, 9, -3)], [seen(1, 8, -9)], { kind: 'new-episodes', label: 'New episode' }],
  [
    'an episode released earlier on the day it was last watched',
    [out(1, 9, -9, 8)],
    [seen(1, 8, -9)],
    { kind: 'new-episodes', label: 'New episode' },
  ],
  [
    'a new season',
    [out(2, 1, -3), out(2, 2, -1)],
    [seen(1, 8, -9)],
    { kind: 'new-season', season: 2, count: 2, label: 'Season 2' },
    { kind: 'new-episodes', label: '2 new' },
  ],
  [
    'only the first episode of a new season',
    [out(2, 1, -3)],
    [seen(1, 8, -9)],
    { kind: 'new-season', count: 1 },
    { kind: 'none' },
  ],
  [
    'an episode that is released tomorrow',
    [out(1, 9, 1, 1)],
    [seen(1, 8, -9)],
    { kind: 'upcoming', label: 'Tomorrow' },
  ],
  [
    'an episode that is released later today',
    [out(1, 9, 0, 23)],
    [seen(1, 8, -9)],
    { kind: 'upcoming', label: 'Today' },
  ],
  ['a special that is released this week', [out(0, 1, 3)], [seen(1, 8, -9)], { kind: 'upcoming', label: 'Fri' }],
  ['an episode in two months', [out(1, 9, 60)], [seen(1, 8, -9)], { kind: 'upcoming' }],
  ['an episode in more than two months', [out(1, 9, 61)], [seen(1, 8, -9)], { kind: 'none' }],
  ['a released special', [out(0, 1, -1)], [seen(1, 8, -9)], { kind: 'none' }],
  [
    'more new episodes than the badge counts',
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

test("an episode such as 8.5 isn't offered, since the backend can't store it", () => {
  const videos = [...old, out(1, 8.5, -3)];
  expect(summaryOf(videos, [seen(1, 8, -9)])).toMatchObject({ newEpisodeCount: 0, nextEpisode: undefined });
});

test('a clock that is an hour ahead makes no old episode new', () => {
  expect(summaryOf([...old, out(1, 9, -3)], [], onDay(0, 13).toISOString()).newEpisodeCount).toBe(0);
});

test('dates that a wrong clock has set in the future do not hide a new episode', () => {
  const videos = [...old, out(1, 9, -3)];
  expect(summaryOf(videos, [seen(1, 8, 365)]).newEpisodeCount).toBe(1);
  expect(summaryOf(videos, [], onDay(365).toISOString()).newEpisodeCount).toBe(1);
});

test('a saved series that was never watched starts with its first episode, and counts those released since', () => {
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
])('on 10 March in %s, an episode released at %s is labelled %s', (zone, released, label) => {
  vi.stubEnv('TZ', zone);
  const now = new Date(2026, 2, 10, 12);
  const summary = buildEpisodeAvailabilitySummary('tt7', [{ ...out(1, 9, 0), released }], [], { now });
  expect(episodeSignal(summary, now)).toMatchObject(label ? { kind: 'upcoming', label } : { kind: 'none' });
});

test('west of Greenwich, an episode of midnight UTC is announced for that day, but can be marked the evening before', () => {
  vi.stubEnv('TZ', 'America/Los_Angeles');
  const now = onDay(0, 20);
  const videos = [3, 8, 9].map((episode) => ({
    id: `${episode}`,
    season: 1,
    episode,
    released: episode === 9 ? '2026-03-11T00:00:00.000Z' : '2025-01-01',
  }));
  const summary = buildEpisodeAvailabilitySummary('tt7', videos, [seen(1, 8, -7)], { now });
  expect(summary.nextEpisode).toBeUndefined();
  expect(episodeSignal(summary, now)).toMatchObject({ kind: 'upcoming', label: 'Tomorrow' });
  expect([airedEpisodes(videos, now.getTime()).length, airedEpisodeCount(videos, now)]).toEqual([3, 3]);
  const candidates = videos.map((video) => ({ ...video, watched: true, key: video.id }));
  const [toggle] = episodeMarkItems(candidates, candidates[2]!, now.getTime());
  expect(toggle?.action).toBe('unwatch-one');
  for (const progress of [100, 40]) {
    const early = buildEpisodeAvailabilitySummary('tt7', videos, [{ ...seen(1, 9, 0), progress }], { now });
    expect(episodeSignal(early, now).kind).toBe('none');
  }
});

test('a show that airs at 8 pm in New York is new at once, also in summer', () => {
  vi.stubEnv('TZ', 'America/New_York');
  const videos = ['2026-03-04T01:00:00Z', '2026-03-11T00:00:00Z'].map((released, index) => ({
    ...out(1, 8 + index, 0),
    released,
  }));
  const summary = buildEpisodeAvailabilitySummary('tt7', videos, [seen(1, 8, -6)], { now: onDay(0, 20) });
  expect(summary).toMatchObject({ newEpisodeCount: 1, nextEpisode: { episode: 9 } });
});

test('west of Greenwich, an episode dated without a time is new if the previous one was watched that day', () => {
  vi.stubEnv('TZ', 'America/Los_Angeles');
  const videos = [...old, { ...out(1, 9, 0), released: '2026-03-10' }];
  const summary = buildEpisodeAvailabilitySummary('tt7', videos, [seen(1, 8, 0)], { now: onDay(0, 20) });
  expect(summary).toMatchObject({ newEpisodeCount: 1, nextEpisode: { episode: 9 } });
});
