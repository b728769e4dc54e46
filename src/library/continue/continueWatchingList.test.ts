import { expect, test } from 'vitest';
import { isoTime } from '#/core/values/times';
import { buildEpisodeAvailabilitySummary } from '../episodes/episodeAvailability';
import type { HistoryItem } from '../history/historyItem';
import { buildContinueWatchingList, type ContinueWatchingItem, continueWatchingLaunch } from './continueWatchingList';

const NOW = Date.parse('2026-03-10T12:00:00.000Z');
const HOUR = 3_600_000;
const ago = (hours: number) => isoTime(NOW - hours * HOUR);

const row = (imdbId: string, hours: number, more: Partial<HistoryItem> = {}): HistoryItem => ({
  ...{ imdbId, type: 'movie', duration: 1000, currentTime: 500, progress: 50, watchedAt: ago(hours) },
  ...more,
});
const left = (episode: number, hours: number) => row('tt7', hours, { type: 'series', season: 1, episode });
const seen = (episode: number, hours: number) => ({ ...left(episode, hours), progress: 100, currentTime: 1000 });

const videos = [5, 6, 7].map((episode) => ({ id: `e${episode}`, season: 1, episode, released: ago(100 - episode) }));

function listOf(history: HistoryItem[]) {
  const summary = buildEpisodeAvailabilitySummary('tt7', videos, history, { now: new Date(NOW) });
  return buildContinueWatchingList(history, { tt7: summary }).map(
    ({ imdbId, season, episode, isNextUp, nextSeason, nextEpisode, sortAt }) =>
      isNextUp ? `${imdbId} next ${nextSeason}x${nextEpisode} ${sortAt}` : `${imdbId} ${season ?? ''}x${episode ?? ''}`,
  );
}

test('a series stands where its viewer is farthest, once, and by its latest activity', () => {
  expect(listOf([row('tt1', 3), left(6, 5), left(5, 1)])).toEqual(['tt7 1x6', 'tt1 x']);
  // An earlier episode begun again does not hide that the next one is ready.
  expect(listOf([row('tt1', 3), left(5, 1), seen(6, 5)])).toEqual([`tt7 next 1x7 ${ago(1)}`, 'tt1 x']);
  // Watched long ago, and the next one came out since.
  expect(listOf([seen(6, 200)])).toEqual([`tt7 next 1x7 ${ago(93)}`]);
  expect(listOf([seen(7, 1)])).toEqual([]);
});

test('films show while they are being watched, also for the second time; those without a readable time come last', () => {
  const again = row('tt2', 4, { progress: 100, currentTime: 300 });
  const history = [row('tt3', 1, { progress: 100, currentTime: 1000 }), row('tt1', 0, { watchedAt: 'unknown' }), again];
  expect(buildContinueWatchingList(history, {})).toMatchObject([{ imdbId: 'tt2', progress: 30 }, { imdbId: 'tt1' }]);
});

test.each([
  ['a stream and a hint', { streamUrl: 'http://a', torrentInfoHash: 'h' }, 'player', true, undefined],
  ['a stream alone', { streamUrl: 'http://a' }, 'player', false, undefined],
  ['a hint alone', { torrentTitle: 'x' }, 'streams-hinted', true, undefined],
  ['only a position', {}, 'streams', true, true],
  ['no position', { currentTime: 0, progress: 0 }, 'streams', false, false],
  ['the next episode', { isNextUp: true, streamUrl: 'http://a' }, 'streams', true, false],
  [
    'the next episode, with a hint',
    { isNextUp: true, streamUrl: 'http://a', torrentTitle: 'x' },
    'streams',
    true,
    true,
  ],
])('an entry with %s opens where it can go on', (_, facts, kind, isAutomatic, autoPlayBest?) => {
  const launch = continueWatchingLaunch({ ...row('tt1', 1), ...facts } as ContinueWatchingItem);
  const { recoverWithSourceHints, forceAutoPlay } = launch;
  expect([launch.kind, recoverWithSourceHints ?? forceAutoPlay, launch.autoPlayBest]).toEqual([
    kind,
    isAutomatic,
    autoPlayBest,
  ]);
});
