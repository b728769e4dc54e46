import { describe, expect, test } from 'vitest';
import type { AddonMeta, AddonVideo } from '#/addons/addonTypes';
import type { DownloadRecord } from '#/downloads/downloadTypes';
import type { Playback } from '../playback';
import {
  downloadedEpisodeAfter,
  type EpisodeList,
  episodeSourcesParams,
  findNextCour,
  inPlayingOrder,
  nextEpisode,
} from './episodeList';
import { routesForEpisodeSwitch } from './episodeSwitch';
import { type FinishedInput, finishedHistoryRow } from './finishedHistoryRow';
import { pickerRows } from './pickerRows';
import { tracksForNextEpisode } from './tracksForNextEpisode';

const ID = 'tt0944947';
const poster = 'https://image.tmdb.org/t/p/w500/1.jpg';
const route = { uri: 'https://host.test/1.mp4', type: 'series', title: 'A series', poster };
const video = (season: number, episode: number, more = {}) =>
  ({ id: `${ID}:${season}:${episode}`, season, episode, ...more }) as AddonVideo;

function list(videos: AddonVideo[], index: number, more: Partial<EpisodeList> = {}): EpisodeList {
  const sorted = inPlayingOrder(videos);
  const context = { catalogId: ID, titleImdbId: ID };
  return {
    videos,
    sorted,
    index,
    current: sorted[index],
    context,
    nextCour: undefined,
    downloadedNext: undefined,
    ...more,
  };
}

const finished = (episodes: EpisodeList, more: Partial<FinishedInput> = {}) =>
  finishedHistoryRow({
    route,
    identity: {
      contentId: ID,
      trackingId: ID,
      season: 1,
      episode: 2,
      historyTitle: 'A series',
      episodeTitle: 'Dawn',
    },
    episodes,
    duration: 100,
    isClip: false,
    hasError: false,
    now: 0,
    ...more,
  });

test.each([
  ['Tabs Title Streams Player', 3, 'Tabs Title Streams'],
  ['Tabs Player', 9, 'Tabs Streams'],
  ['Tabs Streams Title Player', 3, 'Tabs Streams Title Streams'],
  ['Streams Player', -1, 'Streams'],
])('the stack %s at %d becomes %s', (before, index, after) => {
  const routes = before.split(' ').map((name) => ({ name, key: name }));
  const next = routesForEpisodeSwitch(routes, index, { key: 'new', params: { id: ID, type: 'series' } });
  expect(next.routes.map(({ name }) => name).join(' ')).toBe(after);
  expect(next.routes[next.index]?.key).toBe('new');
});

describe('after an episode', () => {
  const series = [video(2, 1), video(2, 2, { released: '2999-01-01' }), video(1, 2)];

  test('the next one that has aired follows', () => {
    const nextAfter = (index: number) => nextEpisode(list(series, index), Date.now())?.id;
    expect([-1, 0, 1, 2].map(nextAfter)).toEqual([undefined, `${ID}:2:1`, undefined, undefined]);
  });

  test('that was a special, only another special follows', () => {
    const episodes = [video(0, 1), video(0, 2), video(1, 1)];
    expect([0, 1].map((index) => nextEpisode(list(episodes, index), Date.now())?.id)).toEqual([`${ID}:0:2`, undefined]);
  });

  test('that is listed twice, a different one follows', () => {
    const episodes = [video(0, 1), video(0, 1), video(1, 1), video(1, 1), video(1, 2)];
    expect([0, 2].map((index) => nextEpisode(list(episodes, index), Date.now())?.id)).toEqual([undefined, `${ID}:1:2`]);
  });

  test('the next downloaded one follows offline, also for series without IMDb ids', () => {
    const saved = [3, 2, 1].map((episode) => {
      const identity = { key: `own:reel ${episode}::`, imdbId: 'own:1964', season: 1964, episode };
      return { ...identity, status: episode < 3 ? 'completed' : 'paused' } as DownloadRecord;
    });
    const keyAfter = (episode?: number) =>
      downloadedEpisodeAfter({ contentId: 'own:1964', season: 1964, episode }, saved, [])?.key;
    expect([undefined, 1, 2].map(keyAfter)).toEqual([undefined, 'own:reel 2::', undefined]);
  });

  test.each([
    [1, 2, '2:1'],
    [1, 1, undefined],
    [0, 1, undefined],
    // An episode that is newer than the list.
    [2, 1, '2:2'],
  ])('offline, the downloaded episode after S%d E%d is %s', (season, episode, key) => {
    const saved = ['1:1', '2:1', '2:2'].map((key) => {
      const [season, episode] = key.split(':').map(Number);
      return { key, imdbId: ID, season, episode, status: 'completed' } as DownloadRecord;
    });
    const listed = [video(0, 1), video(1, 1), video(1, 2), video(2, 1)];
    expect(downloadedEpisodeAfter({ contentId: ID, season, episode }, saved, listed)?.key).toBe(key);
  });

  test('its history row names the next one', () => {
    expect(finished(list(series, 0))).toMatchObject({ progress: 100, nextSeas: 2, nextEp: 1, isSeriesFinale: false });
    expect(finished(list(series, 2))).toMatchObject({ nextSeas: null, nextEp: null, isSeriesFinale: true, poster });
  });

  test.each([{ hasError: true }, { duration: 59 }, { isClip: true }])('nothing counts as watched with %j', (info) =>
    expect(finished(list(series, 0), info)).toBeNull(),
  );

  test('an anime continues with its sequel, if one is found', async () => {
    const context = { catalogId: 'kitsu:1', titleImdbId: ID };
    const last = video(1, 2, { id: 'kitsu:1:2', imdbSeason: 1, imdbEpisode: 2 });
    const first = video(1, 1, { id: 'kitsu:2:1', name: 'A new start', imdbSeason: 2, imdbEpisode: 1 });
    const nextCour = await findNextCour(
      { current: last, context, sequelIds: ['kitsu:9', 'kitsu:2'], wholeSeries: series },
      async (id) => {
        if (id === 'kitsu:9') throw new Error('No answer');
        return { name: 'Second season', poster: 'sequel.jpg', videos: [first] } as AddonMeta;
      },
    );
    const episodes = list([last], 0, { context, nextCour });

    expect(episodeSourcesParams(nextEpisode(episodes, 0)!, episodes, route)).toMatchObject({
      id: 'kitsu:2',
      title: 'Second season',
      poster: 'sequel.jpg',
      episodeId: 'kitsu:2:1',
      episodeTitle: 'A new start',
      trackingImdbId: ID,
      season: 2,
      episode: 1,
    });
    expect(finished(episodes)).toMatchObject({ nextSeas: 2, nextEp: 1 });
    expect(finished(list([last], 0, { context }))).not.toHaveProperty('nextEp');
  });
});

test.each([
  ['addon:os:17', 'addon:pob'],
  ['embedded:ger', 'embedded:ger'],
  ['off', 'off'],
  // Not found in this episode: a language may exist in the next one, but a file can't.
  ['addon:fre', 'addon:fre'],
  ['addon:gone:3', undefined],
  // The app chose this subtitle automatically, and will choose again for the next episode.
  [undefined, undefined],
])('the subtitle choice %j is passed on to the next episode', (subtitleId, handedOn) => {
  const onlineSubtitles = [
    { id: 'os:16', languageCode: 'eng' },
    { id: 'os:17', languageCode: 'pob' },
  ];
  const playback = {
    savedChoices: () => ({ subtitleId, subtitleOffset: 2, audioTrackId: 'audio:ja' }),
    store: { getState: () => ({ onlineSubtitles }) },
  } as unknown as Playback;
  expect(tracksForNextEpisode(playback)).toEqual({
    ...(handedOn && { initialSubtitleId: handedOn }),
    initialAudioTrackId: 'audio:ja',
  });
});

test('the picker hides stills only after the last started episode, except for the playing one and those that cannot be marked', () => {
  const rows = pickerRows([...[1, 2, 3, 4, 5].map((episode) => video(1, episode)), { id: 'without-numbers' }], {
    context: { catalogId: ID, titleImdbId: ID },
    history: [{ imdbId: ID, season: 1, episode: 3, progress: 40, watchedAt: '2026-01-01' }],
    watchedIndex: new Set([`${ID}:1:1`]),
    isCurrent: ({ episode }) => episode === 5,
  });
  expect(rows.map(({ progress, watched, spoiler }) => [progress, watched, spoiler])).toEqual([
    [100, true, false],
    [0, false, false],
    [40, false, false],
    [0, false, true],
    [0, false, false],
    [0, false, false],
  ]);
});
