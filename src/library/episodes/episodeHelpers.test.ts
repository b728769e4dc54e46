import { expect, test } from 'vitest';
import type { AddonVideo } from '#/addons/addonTypes';
import { animeIdOnImdb } from './animeRefs';
import {
  episodeDisplayTitle,
  findCurrentEpisodeIndex,
  groupEpisodesBySeason,
  nextEpisodeKeyForHistory,
} from './episodeHelpers';
import { episodeMarkItems } from './episodeMarkActions';
import { partyEpisodeIdentity, partyRoomKey, partyStreamsParams } from './partyEpisodes';
import { seriesEpisodesToMark } from './seriesMarks';

const SHOW = 'tt1234567';
const LATER = '2999-01-01T00:00:00Z';
const episode = (season: number, number: number, more: Partial<AddonVideo> = {}): AddonVideo => ({
  id: `${SHOW}:${season}:${number}`,
  season,
  episode: number,
  ...more,
});

test('marking a series covers its released episodes without specials or halves, unmarking those that were seen', () => {
  const listed = [
    [2, 1, '2999-01-01'],
    [1, 1.5],
    [1, 2],
    [1, 1],
    [0, 1],
  ] as const;
  const videos = listed.map(([season, episode, released]) => ({ season, episode, released }));
  const seen = {
    history: [{ imdbId: 'tt1', season: 1, episode: 2, progress: 30, watchedAt: '2026-01-01T00:00:00Z' }],
    watchedIndex: ['tt1:0:1'],
  };
  expect(seriesEpisodesToMark('tt1', true, videos, seen)).toEqual([
    { season: 1, episode: 1, next: { season: 1, episode: 2 } },
    { season: 1, episode: 2, next: null },
  ]);
  expect(seriesEpisodesToMark('tt1', false, videos, seen)).toEqual([
    { season: 0, episode: 1 },
    { season: 1, episode: 2 },
  ]);
  const specials = videos.filter(({ season }) => season === 0);
  expect(seriesEpisodesToMark('tt1', true, specials, seen)).toEqual([{ season: 0, episode: 1, next: null }]);
});

test('episodes are grouped by season, without duplicates, and get a title', () => {
  const videos = [episode(1, 2), episode(1, 1, { name: ' ', title: 'Pilot' }), episode(1, 1), { id: 'trailer' }];
  const [[season, listed] = []] = groupEpisodesBySeason(videos);
  expect([season, listed?.map(episodeDisplayTitle)]).toEqual([1, ['Pilot', 'Episode 2']]);
});

test('the playing episode is found by its id, or by its numbers unless it is from an anime catalogue', () => {
  const videos = [episode(1, 1), episode(1, 2, { id: 'b' })];
  expect(findCurrentEpisodeIndex(videos, { videoId: 'b', season: 1, episode: 1 }, 'x:1')).toBe(1);
  expect(findCurrentEpisodeIndex(videos, { videoId: 'c', season: 1, episode: 2 }, 'x:1')).toBe(1);
  expect(findCurrentEpisodeIndex(videos, { season: 1, episode: 2 }, 'kitsu:1')).toBe(-1);
});

test.each([
  ['a released episode', [episode(1, 1), episode(2, 1)], SHOW, { season: 2, episode: 1 }],
  ['an unreleased episode', [episode(1, 1), episode(1, 2, { released: LATER })], SHOW, null],
  ['nothing', [episode(1, 1)], SHOW, null],
  ['nothing in an anime entry', [episode(1, 1)], 'kitsu:1', undefined],
  ['another special', [episode(0, 1), episode(0, 2)], SHOW, { season: 0, episode: 2 }],
  ['the first season', [episode(0, 2), episode(1, 1)], SHOW, undefined],
  ['its own duplicate', [episode(1, 1), episode(1, 1), episode(1, 2)], SHOW, { season: 1, episode: 2 }],
  [
    'an episode that only its id numbers',
    [1, 2].map((number) => ({ id: `${SHOW}:1:${number}` })),
    SHOW,
    { season: 1, episode: 2 },
  ],
  ['an episode of another title', [episode(1, 1), episode(1, 2, { id: 'tt7654321:1:2' })], SHOW, undefined],
])('the next episode in a row before %s', (_, videos, catalogId, next) => {
  expect(nextEpisodeKeyForHistory(videos, 0, { catalogId, titleImdbId: SHOW })).toEqual(next);
  expect(nextEpisodeKeyForHistory(videos, 9, { catalogId, titleImdbId: SHOW })).toBeUndefined();
});

/** "1x2+" is watched, "1x2" is unwatched, "1x2~" is unreleased. Only the last has a date. */
const candidateOf = (text: string) => ({
  season: Number(text[0]),
  episode: Number(text[2]),
  watched: text.endsWith('+'),
  released: text.endsWith('~') ? LATER : undefined,
  key: text,
});

test.each([
  ['1x3', '0x1 1x1+ 1x2 1x3 1x4~ 2x1', ['watch-one 1x3', 'watch-season 1x2 1x3', 'watch-previous 1x2']],
  ['2x1+', '1x2 1x1 2x1+ 2x2+', ['unwatch-one 2x1+', 'unwatch-season 2x1+ 2x2+', 'watch-previous 1x1 1x2']],
  ['1x2+', '1x1+ 1x2+ 1x3', ['unwatch-one 1x2+', 'watch-season 1x3']],
  ['1x2~', '1x1+ 1x2~', ['unwatch-season 1x1+']],
  ['0x2', '0x1 0x2 1x1', ['watch-one 0x2', 'watch-season 0x1 0x2']],
  ['1x1', '0x1~ 0x2 1x1 1x2~ 1x3 2x1', ['watch-one 1x1', 'watch-season 1x1']],
  ['2x1', '1x1 1x2~ 1x3 2x1', ['watch-one 2x1', 'watch-previous 1x1']],
])('a long press on %s of %s', (pressed, listed, offers) => {
  const candidates = listed.split(' ').map(candidateOf);
  const target = candidates.find(({ key }) => key === pressed)!;
  const items = episodeMarkItems(candidates, target);
  expect(items.map(({ action, episodes }) => [action, ...episodes.map(({ key }) => key)].join(' '))).toEqual(offers);
  expect(episodeMarkItems(candidates, { ...target, key: '' })).toEqual([]);
});

test.each([
  ['an episode', { type: 'series', imdbId: SHOW, videoId: 'kitsu:7:3', season: 2, episode: 15 }, `${SHOW}:2:15`],
  ['a special', { type: 'series', imdbId: SHOW, videoId: 'kitsu:7:1', season: 0, episode: 4 }, `${SHOW}:0:4`],
  ['a film', { type: 'movie', imdbId: SHOW, videoId: 'kitsu:8' }, SHOW],
  ['an episode without numbers', { type: 'series', imdbId: SHOW, videoId: 'kitsu:7:3' }, undefined],
  [
    'an unmapped episode',
    { type: 'series', imdbId: 'kitsu:7', videoId: 'kitsu:7:3', season: 1, episode: 3 },
    undefined,
  ],
  ['an unmapped film', { type: 'movie', videoId: 'kitsu:8' }, undefined],
  ["another catalogue's episode", { type: 'series', imdbId: SHOW, videoId: 'x:7', season: 1, episode: 3 }, undefined],
])('the IMDb id of %s in an anime catalogue', (_, video, id) => {
  expect(animeIdOnImdb(video)).toBe(id);
});

test('a watch party identifies an episode in the same way on all devices', () => {
  const numbers = { season: 1, episode: 2 };
  const plain = partyEpisodeIdentity({ catalogId: SHOW, ...numbers, videoId: `${SHOW}:1:2` });
  expect([plain.videoId, partyRoomKey(plain)]).toEqual([undefined, `${SHOW}:1:2`]);
  const film = partyEpisodeIdentity({ catalogId: 'x:1', trackingImdbId: SHOW, season: null, videoId: 'x:1' });
  expect([film, partyRoomKey(film)]).toMatchObject([{ imdbId: SHOW, videoId: 'x:1' }, `${SHOW}::`]);

  expect(partyStreamsParams({ ...film, type: 'movie' })).toEqual({ id: 'x:1', type: 'movie', trackingImdbId: SHOW });
  expect(partyStreamsParams({ ...plain, type: 'series' })).toEqual({
    id: SHOW,
    type: 'series',
    episodeId: `${SHOW}:1:2`,
    ...numbers,
    trackingImdbId: SHOW,
  });
  expect(partyStreamsParams({ imdbId: 'kitsu:1', type: 'series', ...numbers, videoId: 'kitsu:1:2' })).toEqual({
    id: 'kitsu:1',
    type: 'series',
    episodeId: 'kitsu:1:2',
    untracked: true,
  });
});
