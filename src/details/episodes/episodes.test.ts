import { expect, test, vi } from 'vitest';
import type { HistoryItem } from '#/library/history/historyItem';
import { detailsEntryPoint } from './detailsEntryPoint';
import {
  episodeDateLabel,
  episodeRatingLabel,
  episodeRuntimeLabel,
  episodeViewState,
  isSpoiler,
  NO_SEASON,
  orderSeasons,
  seasonMark,
} from './episodeLabels';
import { markMenuItems, markRequests, seriesEpisodeMarks } from './episodeMarks';
import { createSeasonFactsLoader } from './seasonFacts';
import {
  episodeProgress,
  initialSeason,
  seasonPillScrollX,
  seasonToContinue,
  titleEpisodes,
  videoToContinue,
} from './titleEpisodes';

const SHOW = 'tt1000001';
const row = (season: number, episode: number, progress: number, more: Partial<HistoryItem> = {}): HistoryItem => ({
  imdbId: SHOW,
  type: 'series',
  season,
  episode,
  progress,
  duration: 1000,
  currentTime: progress * 10,
  watchedAt: '2026-01-01T00:00:00Z',
  ...more,
});

test.each([
  ['only in the index', undefined, 'watched', null],
  ['in progress, whatever the index says', row(1, 1, 30), 'inProgress', 30],
  ['barely begun', row(1, 1, 1), 'notStarted', null],
  ['watched and barely begun again', row(1, 1, 100, { currentTime: 10 }), 'watched', null],
  ['watched and half through again', row(1, 1, 100, { currentTime: 500 }), 'rewatching', 50],
])('an episode that is %s', (_, given, state, progressPct) => {
  expect(episodeViewState(given, true)).toMatchObject({ state, progressPct });
});

test('only unstarted episodes beyond the furthest started one are spoilers', () => {
  expect([2, 3, 4].map((index) => isSpoiler('notStarted', index, 3))).toEqual([false, false, true]);
  expect(isSpoiler('notStarted', 0, -1)).toBe(true);
});

test.each([
  ['', 'none', 0],
  ['uu', 'none', 0],
  ['wwu', 'done', 100],
  ['waau', 'part', 33],
  [`${'w'.repeat(199)}a`, 'part', 100],
])('the mark of a season of watched, aired and unaired episodes, case %#', (letters, kind, percent) => {
  const episodes = [...letters].map((letter) => ({ watched: letter === 'w', unaired: letter === 'u' }));
  expect(seasonMark(episodes)).toEqual({ kind, percent });
});

test('the short texts of a row', () => {
  vi.stubEnv('TZ', 'Asia/Tokyo');
  const now = Date.parse('2025-09-01T12:00:00Z');
  const days = ['2025-08-03', '2023-10-03T00:00:00Z', '2025-10-02T15:30:00Z', 'soon'];
  expect(days.map((day) => episodeDateLabel(day, now))).toEqual(['3 Aug', '3 Oct 2023', 'Fri 3 Oct', null]);
  vi.unstubAllEnvs();
  expect([45, 60, 95, 0].map(episodeRuntimeLabel)).toEqual(['45m', '1h', '1h 35m', null]);
  expect([episodeRatingLabel(7.84, 5), episodeRatingLabel(7.84, 4)]).toEqual(['7.8', null]);
});

test('seasons: their order, the one to open on, and its place in the strip', () => {
  const videos = [0, 2, 1].map((season) => ({ id: `v${season}`, season, episode: 1 }));
  expect(orderSeasons([2, NO_SEASON, 0, 10, 1])).toEqual([1, 2, 10, 0, NO_SEASON]);
  expect(
    [undefined, 0, 1, 7].map((asked) =>
      initialSeason(titleEpisodes(videos, { catalogId: SHOW, titleImdbId: SHOW }), asked),
    ),
  ).toEqual([2, 0, 1, 2]);
  expect([0, 500, 950].map((x) => seasonPillScrollX(x, 50, 400, 1000))).toEqual([0, 325, 600]);
  expect(seasonPillScrollX(200, 50, 400, 300)).toBe(0);
});

test.each([
  ['after the furthest finished', [row(1, 8, 100), row(1, 2, 100)], { season: 1, episode: 9 }],
  ['at the next episode in its row', [row(1, 8, 100, { nextSeas: 2, nextEp: 1 })], { season: 2, episode: 1 }],
  ['nowhere for rows of a film', [row(1, 1, 40, { type: 'movie' })], null],
  [
    'at the last unfinished episode',
    [row(2, 3, 40), row(1, 5, 40, { watchedAt: '2026-02-01T00:00:00Z' })],
    { season: 1, episode: 5 },
  ],
])('a series opens %s', (_, history, entry) => expect(detailsEntryPoint(history, SHOW)).toEqual(entry));

const anime = [1, 2, 3].map((episode) => ({ id: `kitsu:7:${episode}`, season: 1, episode, name: `Part ${episode}` }));
const mapped = titleEpisodes(anime, {
  catalogId: 'kitsu:7',
  titleImdbId: SHOW,
  serverMap: {
    imdbId: SHOW,
    episodes: [
      [1, 3, 12],
      [2, 4, 1],
      [3, 4, 2],
    ],
  },
});

test("an anime opens at the catalogue's season, once its episodes are mapped", () => {
  const unmapped = titleEpisodes(anime, { catalogId: 'kitsu:7', titleImdbId: SHOW });
  expect(seasonToContinue(unmapped, [row(4, 1, 40)])).toBeUndefined();
  expect(seasonToContinue(mapped, [row(4, 1, 40)])).toBe(1);
});

test.each([
  ['is out', '2026-01-01', 2],
  ['is still to come', '2999-01-01', undefined],
])(
  'after a season whose last row names no next episode, one goes on with the next season if it %s',
  (_, released, season) => {
    const listed = [{ season: 2, released }, { season: 1 }].map((video) => ({ id: '', episode: 1, ...video }));
    const episodes = titleEpisodes(listed, { catalogId: SHOW, titleImdbId: SHOW });
    expect(seasonToContinue(episodes, [row(1, 1, 100)])).toBe(season);
  },
);

test('the series continues with an episode that was added after the last one was watched', () => {
  const listed = [row(1, 1, 0), row(2, 1, 0), row(2, 2, 0)].map(({ season, episode }) => ({ id: '', season, episode }));
  const last = row(2, 1, 100, { nextEp: null, nextSeas: null, isSeriesFinale: true });
  const entered = (videos: typeof listed) =>
    videoToContinue(titleEpisodes(videos, { catalogId: SHOW, titleImdbId: SHOW }), [last])?.episode;
  expect([entered(listed.slice(0, 2)), entered(listed)]).toEqual([undefined, 2]);
});

test("marks use IMDb's numbering, and each contains the next episode", () => {
  const progress = episodeProgress([], new Set([`${SHOW}:4:1`]));
  const [, season] = markMenuItems(mapped, progress, mapped.seasons.get(1)![2]!);
  expect(markRequests(season!, mapped, { runtime: '24 min' }, 'Show')).toEqual([
    {
      imdbId: SHOW,
      watched: true,
      title: 'Show',
      episodes: [
        { season: 3, episode: 12, runtimeSeconds: 1440, episodeTitle: 'Part 1', next: { season: 4, episode: 1 } },
        { season: 4, episode: 2, runtimeSeconds: 1440, episodeTitle: 'Part 3' },
      ],
    },
  ]);
});

test('marking a series covers its released episodes, and specials only if there are no others', () => {
  const released = '2999-01-01';
  const videos = [{ season: 0 }, { season: 1 }, { season: 2, released }].map((video) => ({
    ...video,
    id: '',
    episode: 1,
  }));
  const progress = episodeProgress([row(0, 1, 100), row(1, 1, 100)], new Set());
  const seasons = (listed: typeof videos, watched: boolean) => {
    const episodes = titleEpisodes([...listed, { id: 'trailer' }], { catalogId: SHOW, titleImdbId: SHOW });
    return seriesEpisodeMarks(episodes, progress, watched).episodes.map(({ season }) => season);
  };
  expect([seasons(videos, true), seasons(videos, false), seasons(videos.slice(0, 1), true)]).toEqual([
    [1],
    [0, 1],
    [0],
  ]);
});

test('a video without a season is listed separately, and uses the mark of the whole series', () => {
  const videos = [{ id: 'a', season: 1, episode: 1 }, { id: 'b' }, { id: 'c', season: 1 }];
  const { seasons } = titleEpisodes(videos, { catalogId: SHOW, titleImdbId: SHOW });
  const ids = [1, NO_SEASON].map((season) => seasons.get(season)!.map(({ video }) => video.id));
  expect(ids).toEqual([['a'], ['b', 'c']]);
  const ticks = (isTitleWatched: boolean) => {
    const progress = episodeProgress([], new Set(), isTitleWatched);
    return [...seasons.values()].flat().map((episode) => progress.viewStateOf(episode).tick);
  };
  expect([ticks(true), ticks(false)]).toEqual([
    [false, true, true],
    [false, false, false],
  ]);
});

test('season info is requested once, and again only after a failure', async () => {
  const findOnTmdb = vi.fn(async (id: string) => ({ tv_results: id === SHOW ? [{ id: 5 }] : [] }));
  const tmdbSeason = vi.fn(async () => ({ episodes: [{ episode_number: 1, vote_average: 8, runtime: '?' }] }));
  const load = createSeasonFactsLoader({ findOnTmdb, tmdbSeason });
  tmdbSeason.mockRejectedValueOnce(new Error('away'));
  expect(await load(undefined, SHOW, 1)).toBeNull();
  const [info] = await Promise.all([load(undefined, SHOW, 1), load(0, SHOW, 1)]);
  expect(info?.get(1)).toEqual({ rating: 8, votes: 0, runtime: null, airDate: null });
  expect(tmdbSeason).toHaveBeenCalledTimes(2);

  expect([await load(0, 'tt2', 1), await load(0, 'tt2', 1)]).toEqual([null, null]);
  expect(findOnTmdb).toHaveBeenCalledTimes(3);
});
