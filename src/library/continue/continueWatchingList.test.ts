import { expect, test } from 'vitest';
import { isoTime } from '#/core/values/times';
import { buildEpisodeAvailabilitySummary } from '../episodes/episodeAvailability';
import type { HistoryItem } from '../history/historyItem';
import {
  buildContinueWatchingList,
  type ContinueWatchingItem,
  dedupeContinueWatching,
  excludeListed,
  excludeSettled,
  filterTrackerContinueWatching,
  libraryInProgress,
  withOwnPositions,
} from './continueWatchingList';

const NOW = Date.parse('2026-03-10T12:00:00.000Z');
const HOUR = 3_600_000;
const ago = (hours: number) => isoTime(NOW - hours * HOUR);

const row = (imdbId: string, hours: number, more: Partial<HistoryItem> = {}): HistoryItem => ({
  imdbId,
  type: 'movie',
  duration: 1000,
  currentTime: 500,
  progress: 50,
  watchedAt: ago(hours),
  ...more,
});
const left = (episode: number, hours: number) => row('tt7', hours, { type: 'series', season: 1, episode });
const seen = (episode: number, hours: number) => ({ ...left(episode, hours), progress: 100, currentTime: 1000 });

const videos = [5, 6, 7].map((episode) => ({ id: `e${episode}`, season: 1, episode, released: ago(100 - episode) }));

function listOf(history: HistoryItem[]) {
  const summary = buildEpisodeAvailabilitySummary('tt7', videos, history, { now: new Date(NOW) });
  return buildContinueWatchingList(history, { tt7: summary }, [], []).map(
    ({ imdbId, season, episode, isNextUp, nextSeason, nextEpisode, sortAt }) =>
      isNextUp ? `${imdbId} next ${nextSeason}x${nextEpisode} ${sortAt}` : `${imdbId} ${season ?? ''}x${episode ?? ''}`,
  );
}

test('a series has one entry, at its farthest episode, sorted by its latest activity', () => {
  expect(listOf([row('tt1', 3), left(6, 5), left(5, 1)])).toEqual(['tt7 1x6', 'tt1 x']);
  // 1x7 stays the next episode, although 1x5 was played later.
  expect(listOf([row('tt1', 3), left(5, 1), seen(6, 5)])).toEqual([`tt7 next 1x7 ${ago(1)}`, 'tt1 x']);
  // The next episode was released after the last one was watched.
  expect(listOf([seen(6, 200)])).toEqual([`tt7 next 1x7 ${ago(93)}`]);
  expect(listOf([seen(7, 1)])).toEqual([]);
});

test("the next episode's title is known", () => {
  const nextEpisode = { season: 1, episode: 7, title: 'Dusk', releaseDate: new Date(NOW), day: 0 };
  const summaries = { tt7: { newEpisodeCount: 1, isRecent: true, nextEpisode } };
  expect(buildContinueWatchingList([seen(6, 5)], summaries, [], [])).toMatchObject([{ nextEpisodeTitle: 'Dusk' }]);
});

test('episodes that the series no longer has are not the farthest', () => {
  const second = (one: HistoryItem) => ({ ...one, season: 2 });
  // The first three episodes of season 2 were renumbered to 1x5 to 1x7.
  expect(listOf([left(6, 1), second(left(2, 9)), second(seen(1, 10))])).toEqual(['tt7 1x6']);
  expect(listOf([seen(5, 1), second(seen(3, 9))])).toEqual([`tt7 next 1x6 ${ago(1)}`]);
  expect(listOf([second(seen(1, 1)), seen(5, 9)])).toEqual([`tt7 next 1x6 ${ago(1)}`]);
  // An unlisted episode still counts if it may be new, or numbered by another catalogue.
  expect(listOf([second(left(1, 1)), seen(7, 9)])).toEqual(['tt7 2x1']);
  expect(listOf([left(5, 1), second(left(1, 3)), seen(7, 9)])).toEqual(['tt7 2x1']);
  expect(listOf([seen(8, 1), left(7, 9)])).toEqual([]);
  expect(listOf([second(seen(2, 1)), second(seen(1, 2)), left(6, 9)])).toEqual([]);
  expect(listOf([second(left(1, 1)), second(seen(2, 5))])).toEqual([]);
  // Playing an earlier episode does not replace the newest one.
  expect(listOf([left(5, 1), left(8, 3)])).toEqual(['tt7 1x8']);
});

test('unfinished films are listed, also when watched again; those with an invalid time come last', () => {
  const again = row('tt2', 4, { progress: 100, currentTime: 300 });
  const history = [row('tt3', 1, { progress: 100, currentTime: 1000 }), row('tt1', 0, { watchedAt: 'unknown' }), again];
  const list = buildContinueWatchingList(history, {}, [], []);
  expect(list).toMatchObject([{ imdbId: 'tt2', progress: 30 }, { imdbId: 'tt1' }]);
});

test('a dismissed title stays hidden until it is watched again', () => {
  const shown = (dismissedHours: number) =>
    buildContinueWatchingList([row('tt1', 5)], {}, [{ imdbId: 'tt1', dismissedAt: ago(dismissedHours) }], []).length;
  expect([4, 5, 6].map(shown)).toEqual([0, 0, 1]);
  // Rows without a known time are dated 1970, and are listed too.
  expect(buildContinueWatchingList([row('tt1', 0, { watchedAt: isoTime(0) })], {}, [], [])).toHaveLength(1);
});

test.each([
  ['with an unfinished row, which only a removal from the library leaves, is listed', 50, 1],
  ['that is watched again, and was dismissed from the list, stays hidden', 100, 0],
])('after it is saved again, a film %s', (_, progress, count) => {
  const film = row('tt1', 5, { progress });
  const saved = { imdbId: 'tt1', type: 'movie', title: '', addedAt: ago(9), savedAt: ago(3) };
  expect(buildContinueWatchingList([film], {}, [{ imdbId: 'tt1', dismissedAt: ago(4) }], [saved])).toHaveLength(count);
});

test('a title with rows as a film and as an episode is listed once, as the episode', () => {
  // An anime film can have the same IMDb id as its series.
  const list = buildContinueWatchingList([row('tt7', 1), left(6, 5)], {}, [], []);
  expect(list).toEqual([{ ...left(6, 5), sortAt: ago(5) }]);
});

const next = (imdbId: string): ContinueWatchingItem => ({
  ...seen(5, 1),
  imdbId,
  isNextUp: true,
  nextSeason: 1,
  nextEpisode: 6,
});

test('Home omits trackers that are switched off, the Library omits next episodes and hidden series', () => {
  const list = [row('tt1', 1, { externalSource: 'simkl' }), row('tt2', 2, { externalSource: 'pindle' }), next('tt3')];
  const settings = { showSimklContinueWatchingOnHome: true, showPindleContinueWatchingOnHome: false };
  expect(filterTrackerContinueWatching(list, settings)).toEqual([list[0], list[2]]);
  expect(libraryInProgress(list, new Set(['tt1']))).toEqual([list[1]]);
});

test('the media servers row omits films and episodes that Continue Watching has, but not other episodes', () => {
  const ofServers = [row('tt1', 1), next('tt7'), left(6, 2), left(7, 3)];
  expect(excludeListed(ofServers, [row('tt1', 9, { season: 1, episode: 1 }), next('tt7')])).toEqual([left(7, 3)]);
});

const undated = (episode: number) => ({ ...next('tt7'), watchedAt: isoTime(0), episode, nextEpisode: episode });

test.each<[string, ContinueWatchingItem, HistoryItem[], number]>([
  ['a film before its dismissal', row('tt1', 5), [], 0],
  ['a film after its dismissal', row('tt1', 3), [], 1],
  ['a film without a date', { ...row('tt1', 5), watchedAt: isoTime(0) }, [], 1],
  ['another film', row('tt2', 5), [], 1],
  ['any episode before the dismissal of its series', left(5, 5), [seen(6, 6)], 0],
  ['an episode after the dismissal of its series', left(5, 3), [seen(5, 6)], 1],
  ['the next episode that was dismissed', undated(6), [seen(5, 5)], 0],
  ['an episode that the profile saw elsewhere', undated(5), [seen(5, 5)], 0],
  ['a later next episode', undated(7), [seen(5, 5)], 1],
  ['the next episode of a series that was only played there since', undated(6), [], 1],
  ['a next episode that the profile has finished', undated(7), [seen(7, 5)], 0],
  ['an episode before one that was played since', left(5, 3), [left(6, 2)], 1],
  ['a film that was finished since', row('tt2', 5), [row('tt2', 2, { progress: 100, currentTime: 1000 })], 0],
  ['a film that was finished before', row('tt2', 5), [row('tt2', 6, { progress: 100 })], 1],
  ['a film that was left since', row('tt2', 5), [row('tt2', 2)], 1],
  ['a watched episode that is being watched again', left(5, 2), [{ ...left(5, 2), progress: 100 }], 1],
])('the media servers row, after tt1 and tt7 were dismissed: %s', (_, entry, history, count) => {
  const summary = buildEpisodeAvailabilitySummary('tt7', videos, history, { now: new Date(NOW) });
  const dismissals = ['tt1', 'tt7'].map((imdbId) => ({ imdbId, dismissedAt: ago(4) }));
  expect(excludeSettled([entry], history, { tt7: summary }, dismissals)).toHaveLength(count);
});

test("the media servers row has the profile's own position in what it has played elsewhere since", () => {
  const undatedFilm = { ...row('tt4', 5), watchedAt: isoTime(0) };
  const ofServers = [
    row('tt1', 5),
    row('tt2', 2),
    undatedFilm,
    row('tt5', 5),
    { ...row('tt3', 5), serverEntryId: 'a' },
  ];
  const own = [1, 2, 3, 4].map((id) => row(`tt${id}`, 3, { currentTime: 800, progress: 80, torrentTitle: 'Film' }));
  own[0] = { ...own[0]!, progress: 100, currentTime: 1000 };
  const openedBriefly = row('tt5', 3, { currentTime: 10, progress: 1 });
  const shown = withOwnPositions(ofServers, [...own, openedBriefly]);
  expect(shown.slice(0, 4)).toEqual(ofServers.slice(0, 4));
  expect(shown[4]).toEqual({ ...row('tt3', 3, { currentTime: 800, progress: 80 }), serverEntryId: 'a' });
});

test.each<[string, ContinueWatchingItem[], number]>([
  ['an unfinished episode before a newer next episode', [left(5, 9), next('tt7')], 0],
  ['the latest', [left(5, 2), left(4, 1)], 1],
  ['the farthest position of the same time', [left(5, 1), { ...left(4, 1), currentTime: 501 }], 1],
  ['the first of equals', [left(5, 1), left(4, 1)], 0],
])('one entry for a title: %s', (_, entries, kept) => {
  expect(dedupeContinueWatching(entries)).toEqual([entries[kept]]);
});
