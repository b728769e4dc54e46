import { expect, test } from 'vitest';
import type { AddonVideo } from '#/addons/addonTypes';
import { historyTitleFor, libraryTitleCorrection } from '../titles/animeTitles';
import { simklLinkbackFor, trackerLinkbackByImdb } from '../trackers/trackerLinkbacks';
import { animeCatalogRef, animeRefFor, encodeAnimeRef, parseAnimeRef } from './animeRefs';
import {
  type EpisodeContext,
  episodeKeyFor,
  episodeKeyString,
  episodeTrackingFor,
  findNextCourEpisode,
  needsServerEpisodeMap,
  nextImdbEpisode,
  sequelCatalogIds,
} from './episodeIdMapping';

const SHOW = 'tt1234567';
const video = (id: string, more: Partial<AddonVideo> = {}): AddonVideo => ({ id, ...more });

test.each([
  ['kitsu:12345', 'kitsu 12345'],
  [' MAL:7 ', 'mal 7'],
  ['kitsu%3A12345', 'kitsu 12345'],
  ['kitsu:12345:3', 'kitsu 12345'],
  ['kitsu:12345678901', ''],
  ['kitsu:12a', ''],
  ['tmdb:5', ''],
  ['100%', ''],
])('%j is an anime catalogue id, or is not', (id, expected) => {
  expect(Object.values(animeCatalogRef(id) ?? {}).join(' ')).toBe(expected);
});

test('an anime reference is parsed only in its exact format', () => {
  const ref = animeRefFor(video('kitsu:12:3'), 'kitsu:12');
  expect(parseAnimeRef(encodeAnimeRef(ref))).toEqual({ ns: 'kitsu', id: '12', episode: 3 });
  expect(['Kitsu:12:3', 'kitsu:12:0', 'kitsu:12:3 '].map(parseAnimeRef)).toEqual([undefined, undefined, undefined]);
});

const serverMap: EpisodeContext['serverMap'] = { imdbId: SHOW, episodes: [[3, 2, 1]] };
const anime = { catalogId: 'kitsu:12', serverMap };
const plain = { catalogId: 'x:1', titleImdbId: SHOW };

test.each<[string, AddonVideo, EpisodeContext, string | undefined]>([
  ['its own id, also in an anime catalogue', video('tt7654321:2:5'), anime, 'tt7654321:2:5'],
  ['IMDb numbers', video('a', { imdbSeason: 1, imdbEpisode: 13, season: 2, episode: 1 }), plain, `${SHOW}:1:13`],
  [
    'IMDb numbers and an id of its own',
    video('a', { imdbSeason: 1, imdbEpisode: 13, imdb_id: 'tt7654321' }),
    plain,
    'tt7654321:1:13',
  ],
  ['IMDb numbers without an id', video('a', { imdbSeason: 1, imdbEpisode: 3, episode: 3 }), anime, undefined],
  ['the map, by its number', video('a', { episode: 3 }), anime, `${SHOW}:2:1`],
  ['the map, by the end of its id', video('kitsu:12:3'), { ...anime, titleImdbId: SHOW }, `${SHOW}:2:1`],
  ['a map of another show', video('kitsu:12:3'), { ...anime, titleImdbId: 'tt7654321' }, undefined],
  ['no entry of the map', video('kitsu:12:4', { season: 1 }), anime, undefined],
  ['the numbers of an ordinary catalogue', video('a', { season: 0, episode: 0 }), plain, `${SHOW}:0:0`],
  ['the numbers beside an invalid id', video('tt123:2:5', { season: 1, episode: 3 }), plain, `${SHOW}:1:3`],
  ['only a season', video('a', { season: 1 }), plain, undefined],
])('an episode is found by %s', (_, one, context, expected) => {
  const key = episodeKeyFor(one, context);
  expect(key && episodeKeyString(key)).toBe(expected);
});

test('a map is needed only if no video has IMDb numbers, and an anime episode without one is untracked', () => {
  const silent = video('kitsu:12:1');
  expect(needsServerEpisodeMap([silent], 'kitsu:12')).toBe(true);
  expect(needsServerEpisodeMap([silent, video(`${SHOW}:1:1`)], 'kitsu:12')).toBe(false);
  expect(needsServerEpisodeMap([silent], SHOW)).toBe(false);
  expect(episodeTrackingFor(silent, anime)).toEqual({ untracked: true, anime: 'kitsu:12:1' });
  expect(episodeTrackingFor(video('kitsu:12:3'), anime)).toEqual({
    season: 2,
    episode: 1,
    trackingImdbId: SHOW,
    anime: 'kitsu:12:3',
  });
});

test('an anime continues in the entry that its catalogue links as the sequel', () => {
  const link = (name: string, url: string, category = 'Franchise') => ({ name, url, category });
  const links = [
    link('Sequel: Part 2', 'stremio:///detail/series/kitsu%3A13'),
    link('Sequel: again', 'stremio:///detail/anime/kitsu:13'),
    link('Prequel', 'stremio:///detail/series/kitsu:11'),
    link('Sequel', 'stremio:///detail/series/tt1'),
    link('Sequel', 'https://a/detail/series/kitsu:14'),
    link('Sequel', 'stremio:///detail/series/kitsu:15', 'Cast'),
  ];
  expect(sequelCatalogIds({ links })).toEqual(['kitsu:13']);

  const listed = [
    [1, 12],
    [2, 1],
    [0, 1],
  ].map(([season, episode]) => video('a', { season, episode }));
  expect(nextImdbEpisode(listed, { season: 1, episode: 12 })).toEqual({ season: 2, episode: 1 });
  expect(nextImdbEpisode([...listed, ...listed], { season: 1, episode: 12 })).toBeUndefined();
  expect(nextImdbEpisode(listed, { season: 1, episode: 11 })).toBeUndefined();

  const target = { imdbId: SHOW, season: 2, episode: 1 };
  const entry = (catalogId: string) => ({
    catalogId,
    videos: [video(`${catalogId}:1`, { imdbSeason: 2, imdbEpisode: 1 }), video(`${catalogId}:2`)],
  });
  expect(findNextCourEpisode(target, [entry('kitsu:13'), entry('x:1')])).toMatchObject({
    catalogId: 'kitsu:13',
    videoId: 'kitsu:13:1',
    animeRef: { ns: 'kitsu', id: '13', episode: 1 },
  });
  expect(findNextCourEpisode(target, [entry('kitsu:13'), entry('kitsu:14')])).toBeUndefined();
});

test('a saved anime gets the title of its show, unless the user has renamed it', () => {
  const correct = (title: string, id = 'kitsu:1') => libraryTitleCorrection(title, id, 'Show 2nd Season', ' Show ');
  expect(['Show 2nd Season', ' ', 'Show', 'Mine'].map((title) => correct(title))).toEqual([
    'Show',
    'Show',
    undefined,
    undefined,
  ]);
  expect(correct('', SHOW)).toBeUndefined();
  expect([historyTitleFor('kitsu:1', 'A', ' Show '), historyTitleFor(SHOW, 'A', 'Show')]).toEqual(['Show', 'A']);
});

test("a title's tracker page is found by its IMDb id, an anime season's by its Simkl id", () => {
  const items = [
    { imdbId: SHOW, simklId: 1, linkback: 'http://t/show' },
    { imdbId: SHOW, simklId: 2, linkback: 'http://t/season-2' },
  ];
  expect(trackerLinkbackByImdb(items, { catalogId: SHOW, trackingImdbId: 'x' })).toBe('http://t/show');
  expect(simklLinkbackFor(items, { catalogId: 'kitsu:1', trackingImdbId: SHOW, animeSimklId: 2 })).toBe(
    'http://t/season-2',
  );
  expect(simklLinkbackFor(items, { catalogId: 'kitsu:1', trackingImdbId: SHOW })).toBeUndefined();
});
