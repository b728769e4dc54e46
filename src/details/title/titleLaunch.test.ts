import { expect, test } from 'vitest';
import type { AddonMeta } from '#/addons/addonTypes';
import { partyStreamsParams } from '#/library/episodes/partyEpisodes';
import type { HistoryItem } from '#/library/history/historyItem';
import { titleIdentity } from '#/sources/streamsRoute';
import { NO_SEASON } from '../episodes/episodeLabels';
import { episodeProgress, initialSeason, titleEpisodes } from '../episodes/titleEpisodes';
import { playButtonLabel, unreleasedLabel } from './detailsResume';
import { partyMediaFor } from './partyMedia';
import { creditsOf, infoPills, libraryEntryOf } from './titleInfo';
import { chooseSourceLaunch, playLaunch, premiereOf, resumeTargetOf, type ShownTitle } from './titleLaunch';

const ID = 'tt1000001';
const videos = [1, 2, 3].map((episode) => ({ id: `${ID}:2:${episode}`, season: 2, episode, name: `No. ${episode}` }));

const row = (progress: number, more: Partial<HistoryItem> = {}): HistoryItem => ({
  imdbId: ID,
  progress,
  duration: 1000,
  currentTime: progress * 10,
  watchedAt: '2026-01-01T00:00:00Z',
  ...more,
});
const episodeRow = (episode: number, progress: number, more: Partial<HistoryItem> = {}) =>
  row(progress, { type: 'series', season: 2, episode, ...more });

function shown(type: string, history: HistoryItem[], more: Partial<AddonMeta> = {}): ShownTitle {
  const meta = { id: ID, name: 'Name', ...(type === 'series' && { videos }), ...more };
  const episodes = titleEpisodes(meta.videos, { catalogId: meta.id, titleImdbId: ID });
  const progress = episodeProgress(history, new Set());
  return {
    id: meta.id,
    type,
    meta,
    trackingId: ID,
    historyTitle: 'Name',
    episodes,
    season: 2,
    isSeasonChosen: false,
    history,
    progress,
    isMapping: false,
    now: Date.now(),
  };
}
const play = (title: ShownTitle) => playLaunch(title, resumeTargetOf(title));
const choose = (title: ShownTitle) => chooseSourceLaunch(title, resumeTargetOf(title));

test.each([
  ['begun', row(40), 'Continue - 6:40', 400],
  ['finished', row(95), 'Play', undefined],
  ['watched and begun again', row(100, { currentTime: 300 }), 'Continue - 5:00', 300],
  ['not this one', row(40, { imdbId: 'tt2' }), 'Play', undefined],
])('a film that is %s', (_, given, label, resumeTime) => {
  const title = shown('movie', [given]);
  expect(playButtonLabel(resumeTargetOf(title)?.row)).toBe(label);
  const film = { id: ID, trackingImdbId: ID, type: 'movie', title: 'Name', resumeTime };
  expect(play(title)).toEqual(film);
  expect(choose(title)).toEqual({ ...film, launch: { kind: 'choose' } });
});

test.each([
  ['tmdb:7', ID, ID],
  ['kitsu:7', 'kitsu:7', 'kitsu:7'],
  ['own:7', 'own:file', 'own:7'],
  [ID, 'own:file', ID],
])('sources and history of the film %s, whose default video is %s', async (id, defaultVideoId, sourcesId) => {
  const title = shown('movie', [], { id, behaviorHints: { defaultVideoId } });
  const launch = play(title)!;
  expect(launch).toMatchObject({ id: sourcesId, trackingImdbId: ID });
  expect(titleIdentity(launch)).toEqual({ imdbId: ID });
  const media = await partyMediaFor(title, async () => null);
  expect(partyStreamsParams(media!)).toEqual({ id: sourcesId, type: 'movie', trackingImdbId: ID });
});

test('a series continues with the last unfinished episode, at its position and with its source', () => {
  const last = episodeRow(2, 40, { watchedAt: '2026-02-01T00:00:00Z', torrentInfoHash: 'abc' });
  const ofAnother = episodeRow(1, 40, { imdbId: 'tt2000002', watchedAt: '2026-03-01T00:00:00Z' });
  const title = shown('series', [ofAnother, episodeRow(3, 50), last]);
  const episode = { episodeId: `${ID}:2:2`, season: 2, episode: 2, trackingImdbId: ID, episodeTitle: 'No. 2' };
  const shared = { id: ID, type: 'series', title: 'Name', ...episode, resumeTime: 400 };
  expect(play(title)).toEqual({ ...shared, torrentInfoHash: 'abc', launch: { kind: 'resume' } });
  expect(choose(title)).toEqual({ ...shared, launch: { kind: 'choose' } });
});

test.each([
  ['the first', 1, 2],
  ['the second, without the first', 2, 3],
])('after %s episode Play and "Choose source" lead to the next', (_, seen, next) => {
  const title = shown('series', [episodeRow(seen, 100)]);
  expect([play(title)?.episode, choose(title)?.episode]).toEqual([next, next]);
});

test("after a season's last episode Play leads to the next season, and in a chosen season to its beginning", () => {
  const seasons = [...videos, ...[1, 2].map((episode) => ({ id: `${ID}:3:${episode}`, season: 3, episode }))];
  const history = [1, 2, 3].map((episode) => episodeRow(episode, 100));
  const title = shown('series', history, { videos: seasons });
  expect([play(title)?.season, choose(title)?.season]).toEqual([3, 3]);
  expect(play({ ...title, isSeasonChosen: true })).toMatchObject({ season: 2, episode: 1 });
  const special = { id: `${ID}:0:1`, season: 0, episode: 1 };
  const fromCalendar = { ...shown('series', history, { videos: [special, ...seasons] }), season: 0 };
  expect(play(fromCalendar)).toMatchObject({ season: 0, episode: 1 });
  const later = shown('series', [...history, episodeRow(1, 100, { season: 3 })], { videos: seasons });
  expect(play(later)).toMatchObject({ season: 3, episode: 2 });
});

test('Play never opens an unreleased episode', () => {
  const announced = videos.map((video) => (video.episode === 3 ? { ...video, released: '2999-01-01' } : video));
  expect(play(shown('series', [episodeRow(1, 100), episodeRow(2, 100)], { videos: announced }))?.episode).toBe(1);
});

test('specials alone, and videos without a season, are played like a season', () => {
  const specials = [1, 2].map((episode) => ({ id: `${ID}:0:${episode}`, season: 0, episode }));
  for (const [type, given, first] of [
    ['series', specials, `${ID}:0:1`],
    ['channel', [{ id: 'news' }, { id: 'weather' }], 'news'],
  ] as const) {
    const title = shown(type, [], { videos: [...given] });
    const season = initialSeason(title.episodes, undefined);
    const entered = { ...title, season };
    expect(title.episodes.seasons.get(season)).toHaveLength(2);
    expect([play(entered)?.episodeId, choose(entered)?.episodeId]).toEqual([first, first]);
  }
});

test("an add-on's default video, a channel, and a season without episodes", () => {
  const withDefault = (defaultVideoId: string) => play(shown('series', [], { behaviorHints: { defaultVideoId } }));
  expect(withDefault(`${ID}:2:3`)).toMatchObject({ episode: 3, episodeTitle: 'No. 3' });
  expect(withDefault('live')).toEqual({ id: ID, type: 'series', title: 'Name', episodeId: 'live' });
  expect(play(shown('tv', []))).toEqual({ id: ID, type: 'tv', title: 'Name' });
  const empty = shown('series', [], { videos: [] });
  expect([play(empty), choose(empty)]).toEqual([null, null]);
  const now = Date.parse('2026-12-01');
  expect(['2026-12-25', undefined, '2020-01-01'].map((released) => unreleasedLabel({ released }, now))).toEqual([
    'Coming Fri 25 Dec',
    'Not out yet',
    'Nothing to play',
  ]);
});

test('an unreleased season shows its release date instead of Play, even if other seasons are out', () => {
  const dated = (season: number, ...days: string[]) =>
    days.map((released, at) => ({ id: `${ID}:${season}:${at + 1}`, season, episode: at + 1, released }));
  const makingOf = dated(0, '2020-01-01');
  const announced = dated(2, '2999-01-09', '2999-01-02');
  const title = shown('series', [], { videos: [...makingOf, ...announced] });
  expect([play(title), choose(title), premiereOf(title)]).toEqual([null, null, '2999-01-02']);
  expect(play({ ...title, season: 0 })).toMatchObject({ episodeId: `${ID}:0:1` });
  expect(play(shown('series', [], { videos: [...dated(1, '2020-01-01'), ...announced] }))).toBeNull();
  const begun = shown('series', [episodeRow(1, 40, { season: 1 })], {
    videos: [...dated(1, '2020-01-01'), ...announced],
  });
  expect(play(begun)).toMatchObject({ season: 1, resumeTime: 400 });
});

test("a party of an anime watches IMDb's episode under the show's name", async () => {
  const video = { id: 'kitsu:7:1', season: 2, episode: 1, imdbSeason: 4, imdbEpisode: 13 };
  const title = shown('series', [], { id: 'kitsu:7', videos: [video] });
  const media = { imdbId: ID, type: 'series', season: 4, episode: 13, videoId: 'kitsu:7:1' };
  expect(await partyMediaFor(title, async (_, id) => ({ id, name: 'Show' }))).toEqual({ ...media, title: 'Show' });
  expect(await partyMediaFor(title, () => Promise.reject(new Error('away')))).toEqual({ ...media, title: 'Name' });
  expect(await partyMediaFor({ ...title, season: 9 }, async () => null)).toBeNull();
});

test('a party watches a video without a season under the id that its sources have', async () => {
  const title = shown('series', [], { id: 'own:loose', videos: [{ id: 'own:clip 1' }, { id: 'own:clip 2' }] });
  const media = await partyMediaFor({ ...title, season: NO_SEASON }, async () => null);
  expect(media).toEqual({ imdbId: 'own:clip 1', type: 'series', title: 'Name' });
  expect(partyStreamsParams(media!)).toEqual({ id: 'own:clip 1', type: 'series' });
});

test.each([
  ['series', 'anime', 1, 'series'],
  ['series', 'movie', 1, 'movie'],
  ['anime', 'anime', 1, 'series'],
  ['anime', undefined, 1, 'series'],
  ['anime', 'anime', undefined, 'anime'],
  ['channel', 'channel', 1, 'channel'],
])(
  'a title listed as %s, with details of the type %s and a video of season %s, is saved as %s',
  (listed, type, season, saved) => {
    const videos = [{ id: `${ID}:1:1`, season, episode: season }];
    expect(libraryEntryOf(shown(listed, [], { type, videos }), '')?.type).toBe(saved);
  },
);

test('pills and credits come from the add-on where the backend knows nothing', () => {
  const meta = { id: ID, name: 'N', releaseInfo: '2020', genres: ['News', ''], writer: [], director: ['A', 'B', 'C'] };
  expect(infoPills('tv', meta, null, 0)).toEqual(['TV', '2020', 'News']);
  expect(infoPills('series', { ...meta, year: '' }, null, 2)).toEqual(['2020', '2 seasons', 'News']);
  expect(creditsOf('series', meta, null)).toEqual([{ label: 'Created by', names: 'A, B' }]);
  expect(creditsOf('movie', meta, null)).toEqual([{ label: 'Directed by', names: 'A, B' }]);
});
