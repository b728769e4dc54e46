import { expect, test } from 'vitest';
import type { HomeRow } from '#/cards/rows/homeRow';
import type { ContinueWatchingItem } from '#/library/continue/continueWatchingList';
import { SERVER_CONTINUE_ROW_ID } from '#/mediaservers/home/serverRowIds';
import { dedupeContinueWatching, withoutOwnEntries } from './continueFeed';
import { continueTarget, detailsOf, downloadKeyOf, type SavedCopy } from './continueLaunch';

const at = (hour: number) => new Date(Date.UTC(2026, 0, 1, hour)).toISOString();
const film = (more: Partial<ContinueWatchingItem> = {}): ContinueWatchingItem => ({
  ...{ imdbId: 'tt1', type: 'movie', title: 'A film', watchedAt: at(1), currentTime: 60, progress: 10 },
  ...more,
});
const episode = (more: Partial<ContinueWatchingItem> = {}) =>
  film({ imdbId: 'tt2', type: 'series', title: 'A series', season: 2, episode: 5, ...more });
const nextUp = { isNextUp: true, nextSeason: 2, nextEpisode: 6 };

test.each<[string, ContinueWatchingItem[], number]>([
  ['what can be gone on with before a newer next episode', [episode(), episode({ ...nextUp, watchedAt: at(9) })], 0],
  [
    'what names its episode before a newer one that does not',
    [episode(), film({ ...episode(), episode: undefined })],
    0,
  ],
  ['the later one', [episode(), episode({ watchedAt: at(2) })], 1],
  ['the farther one of the same time', [episode(), episode({ currentTime: 61 })], 1],
  ['the first of equals', [episode(), episode()], 0],
])('one entry for a title: %s', (_, entries, kept) => {
  const [only, ...others] = dedupeContinueWatching(entries);
  expect(only).toBe(entries[kept]);
  expect(others).toEqual([]);
});

test('a film or episode that is on Home already is left out of the servers row, another episode is not', () => {
  const entries = [film(), episode(nextUp), episode({ episode: 6 }), episode({ episode: 7 })];
  const rows = [{ id: SERVER_CONTINUE_ROW_ID, continueItems: entries }, { id: 'other' }] as unknown as HomeRow[];
  const [servers, other] = withoutOwnEntries(rows, [film(), episode({ ...nextUp, season: 2, episode: 5 })]);
  expect(servers?.continueItems).toEqual([episode({ episode: 7 })]);
  expect(other).toBe(rows[1]);
});

const file: SavedCopy = { filePath: 'file:///a.mkv', infoHash: 'h' };
const torrent = { torrentInfoHash: 'abc', torrentTitle: 'A film 1080p' };
const tracks = { subtitleId: 'off', subtitleOffset: 2, audioTrackId: 'audio:en' };
const sameTracks = { initialSubtitleId: 'off', initialSubtitleOffset: 2, initialAudioTrackId: 'audio:en' };
const streamUrl = 'https://a.org/film';

test.each<[string, ContinueWatchingItem, SavedCopy | null, string, object]>([
  [
    'a downloaded next episode from its start',
    episode({ ...nextUp, streamUrl }),
    file,
    'Player',
    {
      ...{ uri: 'file:///a.mkv', id: 'tt2', imdbId: 'tt2', type: 'series', title: 'A series', episodeId: 'tt2:2:6' },
      ...{ season: 2, episode: 6, videoType: 'progressive', torrentInfoHash: 'h' },
    },
  ],
  [
    'the stream that was playing, with its player and tracks',
    film({ ...torrent, ...tracks, streamUrl, preferredEngine: 'mpv' }),
    null,
    'Player',
    {
      ...{ uri: streamUrl, id: 'tt1', imdbId: 'tt1', type: 'movie', title: 'A film', resumeTime: 60 },
      ...{ ...torrent, ...sameTracks, recoverWithSourceHints: true, preferredEngine: 'mpv' },
    },
  ],
  [
    'the same source once its address is gone',
    film({ ...torrent, ...tracks }),
    null,
    'Streams',
    { id: 'tt1', type: 'movie', title: 'A film', resumeTime: 60, ...torrent, ...sameTracks, forceAutoPlay: true },
  ],
  [
    'the sources once the download that was playing is gone',
    film({ streamUrl: file.filePath }),
    null,
    'Streams',
    { id: 'tt1', type: 'movie', title: 'A film', resumeTime: 60, forceAutoPlay: true, autoPlayBest: true },
  ],
  [
    'the best source',
    episode({ title: '', ...tracks }),
    null,
    'Streams',
    {
      ...{ id: 'tt2', type: 'series', episodeId: 'tt2:2:5', resumeTime: 60, ...sameTracks },
      ...{ forceAutoPlay: true, autoPlayBest: true },
    },
  ],
  [
    'the sources of the next episode, without the subtitles of the last',
    episode({ ...nextUp, ...tracks }),
    null,
    'Streams',
    {
      ...{ id: 'tt2', type: 'series', title: 'A series', episodeId: 'tt2:2:6' },
      ...{ initialAudioTrackId: 'audio:en', forceAutoPlay: false },
    },
  ],
])('going on opens %s', (_, entry, saved, route, params) => {
  const target = continueTarget(entry, saved, { keepsEngine: true });
  expect([target.route, target.params]).toEqual([route, params]);
});

test('downloads and details are those of the episode that comes next', () => {
  expect([downloadKeyOf(film()), downloadKeyOf(episode(nextUp))]).toEqual(['tt1::', 'tt2:2:6']);
  expect([detailsOf(film()), detailsOf(episode({ ...nextUp, nextSeason: 3 }))]).toEqual([
    { id: 'tt1', type: 'movie' },
    { id: 'tt2', type: 'series', season: 3 },
  ]);
});
