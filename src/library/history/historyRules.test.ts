import { expect, test } from 'vitest';
import { buildContinueWatchingList } from '../continue/continueWatchingList';
import type { LibraryItem } from '../items/libraryItem';
import { finishedTitleIds } from './finishedTitles';
import type { HistoryItem } from './historyItem';
import { historyOfAllTitles, lastSeenAfter } from './historyLimit';
import {
  applyLocalRewatchSave,
  isPlaceholderLength,
  isSaveablePlaybackProgress,
  isStartedHistoryItem,
  mayBeClip,
  resumeSecondsFor,
  runtimeSeconds,
} from './historyProgressRules';
import { historyWriteBody, mergeHistoryItemWithLocalPlaybackCache, nowPlayingBody } from './historyWireBodies';
import { applyRowToIndex, isEpisodeWatched, removeFromIndex, watchedKeyForRow } from './watchedIndexRules';
import { watchedState } from './watchedRule';

const film = (more: Partial<HistoryItem> = {}): HistoryItem => ({
  imdbId: 'tt1',
  type: 'movie',
  watchedAt: '2026-03-01T12:00:00.000Z',
  ...more,
});
const shownOf = (row: HistoryItem) => buildContinueWatchingList([row], {}, [], []);
const episode = (more: Partial<HistoryItem> = {}): HistoryItem =>
  film({ type: 'series', season: 1, episode: 2, ...more });

test.each([
  // Columns: case, row, watched, started, shown in Continue Watching, resume position
  ['seconds at the limit', { progressSeconds: 945, durationSeconds: 1000 }, true, true, false, undefined],
  ['seconds just below', { progressSeconds: 944, duration: 1000, currentTime: 944 }, false, true, true, 944],
  ['seconds beat a percentage', { progressSeconds: 0, duration: 1000, progress: 100 }, false, true, true, undefined],
  ['only a percentage', { progress: 95, duration: 1000, currentTime: 950 }, true, true, false, undefined],
  ['a percentage just below', { progress: 94.9, duration: 1000 }, false, true, true, undefined],
  ['barely begun', { progress: 1.9, duration: 1000, currentTime: 19 }, false, false, false, 19],
  ['numbers stored as text', { progress: '50', duration: '1000', currentTime: '500' }, false, true, true, '500'],
  ['no duration', { progress: 50, currentTime: 500 }, false, true, false, 500],
  ['nothing at all', {}, null, true, false, undefined],
  ['a film that is watched again', { progress: 100, duration: 1000, currentTime: 20 }, true, true, true, 20],
  ['a film that was finished again', { progress: 100, duration: 1000, currentTime: 945 }, true, true, false, undefined],
])('a row with %s', (_, info, isWatched, isStarted, isShown, resumeAt) => {
  const row = film(info as Partial<HistoryItem>);
  expect([watchedState(row), isStartedHistoryItem(row), shownOf(row).length > 0, resumeSecondsFor(row)]).toEqual([
    isWatched,
    isStarted,
    isShown,
    resumeAt,
  ]);
});

test('a watched title that is played again stays watched, with the new resume position', () => {
  const watched = episode({ progress: 100, duration: 1000, currentTime: 1000 });
  const again = applyLocalRewatchSave(watched, episode({ progress: 10, duration: 990, currentTime: 99 }));
  expect(again).toMatchObject({ progress: 100, duration: 1000, currentTime: 99 });
  expect(shownOf(again)).toEqual([]);
  const long = applyLocalRewatchSave(watched, episode({ progress: 50, duration: 6000, currentTime: 3000 }));
  expect([watchedState(long), resumeSecondsFor(long)]).toEqual([true, 3000]);
  const marked = { ...watched, duration: 2700, currentTime: 2700, isMark: true };
  expect(applyLocalRewatchSave(marked, episode({ duration: 1300 }))).toMatchObject({ progress: 100, duration: 1300 });
  const [filmAgain] = shownOf({ ...again, type: 'movie', season: undefined, episode: undefined });
  expect(filmAgain?.progress).toBeCloseTo(9.9);
});

test('a source that is much too short counts as a placeholder', () => {
  expect([
    isSaveablePlaybackProgress(1, 60),
    isSaveablePlaybackProgress(1, 59.9),
    isSaveablePlaybackProgress(57, 60),
    isPlaceholderLength(100, 600),
    isPlaceholderLength(100, 599),
  ]).toEqual([true, false, false, true, false]);
  expect([
    mayBeClip(150, '45 min', 300e6),
    mayBeClip(180, '45 min', 300e6),
    mayBeClip(150, '45 min', 200e6),
    mayBeClip(150, '3 min', 300e6),
    mayBeClip(150, undefined, 300e6),
  ]).toEqual([true, false, false, false, false]);
  expect(['1h 30m', '90', '2h', '45 min', '0', 'soon'].map(runtimeSeconds)).toEqual([
    5400,
    5400,
    7200,
    2700,
    undefined,
    undefined,
  ]);
  // Takes minutes if the search begins again at each digit.
  expect(runtimeSeconds(`${'1'.repeat(200_000)} seconds`)).toBeUndefined();
});

test('the watched index is updated by rows and removals', () => {
  expect(watchedKeyForRow(film({ type: 'series', progress: 100 }))).toBeUndefined();
  const index = ['tt1', 'tt1:1:2', 'tt1:10:1', 'tt1:2:1', 'tt10:1:2'];
  expect(applyRowToIndex(index, episode({ progress: 100 }))).toBe(index);
  expect(applyRowToIndex(index, episode({ progress: 10 }))).toEqual(['tt1', 'tt1:10:1', 'tt1:2:1', 'tt10:1:2']);
  expect(applyRowToIndex(['tt2'], film({ progress: 95 }))).toEqual(['tt1', 'tt2']);
  expect(removeFromIndex(index, 'tt1')).toEqual(['tt10:1:2']);
  expect(removeFromIndex(index, 'tt1', 1)).toEqual(['tt1', 'tt1:10:1', 'tt1:2:1', 'tt10:1:2']);
  expect(removeFromIndex(index, 'tt1', undefined, 1)).toEqual(['tt1', 'tt1:1:2', 'tt10:1:2']);
  expect(removeFromIndex(index, 'tt3')).toBe(index);
  expect(isEpisodeWatched(episode({ progress: 50 }), new Set(index), 'tt1', 1, 2)).toBe(false);
  expect(isEpisodeWatched(undefined, new Set(index), 'tt1', 1, 2)).toBe(true);
});

test('a title that was cut from the history is still known to come from a tracker', () => {
  const row = episode({ progress: 100, externalSource: 'simkl' });
  const lists = { history: [], watchedIndex: [watchedKeyForRow(row)!], lastSeen: [] };
  // Stored by a version that didn't keep it.
  const { externalSource: _, ...older } = row;
  const lastSeen = lastSeenAfter({ ...lists, lastSeen: [older] }, [row]);
  expect(historyOfAllTitles({ ...lists, lastSeen })).toMatchObject([{ episode: 2, externalSource: 'simkl' }]);
});

test('a series is finished only if it is marked as watched', () => {
  const library = [{ imdbId: 'tt5', type: 'series', watched: true }] as LibraryItem[];
  const rows = [
    film({ progress: 95 }),
    film({ imdbId: 'tt2', progressSeconds: 900, durationSeconds: 1000, progress: 100 }),
    episode({ imdbId: 'tt3', progress: 100 }),
  ];
  expect([...finishedTitleIds(library, rows, ['tt4', 'tt6:1:1'])].sort()).toEqual(['tt1', 'tt4', 'tt5']);
});

test('the source of a row is never sent', () => {
  const sources = { streamUrl: 'https://host/secret', torrentInfoHash: 'a'.repeat(40), infoHash: 'b', fileIdx: 1 };
  const row = episode({
    ...sources,
    duration: 3600,
    currentTime: 600.4,
    animeRef: 'kitsu:12:3',
    nextEp: null,
    nextSeas: null,
  });
  const body = historyWriteBody(row, 'p1', 'pause');
  expect(JSON.stringify(body)).not.toMatch(/secret|aaaa|fileIdx|infoHash/i);
  expect(body).toMatchObject({
    season: 1,
    currentTime: 600,
    durationSeconds: 3600,
    clientUpdatedAt: row.watchedAt,
    isSeriesFinale: true,
    animeRef: { ns: 'kitsu', id: '12', episode: 3 },
  });
  const plain = historyWriteBody(film({ animeRef: 'kitsu:12:3' }), 'p1', null);
  expect(plain).toMatchObject({ durationSeconds: 1, isSeriesFinale: false, updateSource: null });
  for (const field of ['season', 'episode', 'animeRef', 'nextEp']) expect(plain).not.toHaveProperty(field);
  expect(nowPlayingBody(row, 'p1', 5000.6)).toMatchObject({ progressSeconds: 3600 });
  expect(nowPlayingBody(row, 'p1', -3, true)).toMatchObject({ progressSeconds: 0, rewatch: true });
});

test("a row from the backend keeps this device's source, but not another torrent's URL", () => {
  const own = film({ streamUrl: `https://host/${'a'.repeat(40)}/0`, torrentFileIdx: 2, nextEp: 4, nextSeas: 1 });
  const account = film({ isSeriesFinale: false });
  expect(mergeHistoryItemWithLocalPlaybackCache(account, own)).toMatchObject({
    streamUrl: own.streamUrl,
    torrentFileIdx: 2,
    nextEp: 4,
  });
  const other = mergeHistoryItemWithLocalPlaybackCache(film({ torrentInfoHash: 'c'.repeat(40) }), own);
  expect(other).toMatchObject({ torrentFileIdx: 2 });
  expect(other.streamUrl).toBeUndefined();
});
