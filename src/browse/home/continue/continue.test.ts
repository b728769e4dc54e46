import { expect, test } from 'vitest';
import type { DownloadRecord } from '#/downloads/downloadTypes';
import type { ContinueWatchingItem } from '#/library/continue/continueWatchingList';
import {
  type CompletedDownload,
  continueTarget,
  detailsParamsOf,
  downloadKeyOf,
  opensDownload,
} from './continueLaunch';

const at = (hour: number) => new Date(Date.UTC(2026, 0, 1, hour)).toISOString();
const film = (more: Partial<ContinueWatchingItem> = {}): ContinueWatchingItem => ({
  imdbId: 'tt1',
  type: 'movie',
  title: 'A film',
  watchedAt: at(1),
  currentTime: 60,
  progress: 10,
  ...more,
});
const episode = (more: Partial<ContinueWatchingItem> = {}) =>
  film({ imdbId: 'tt2', type: 'series', title: 'A series', season: 2, episode: 5, ...more });
const nextUp = { isNextUp: true, nextSeason: 2, nextEpisode: 6 };

const file: CompletedDownload = { filePath: 'file:///a.mkv', infoHash: 'h' };
const torrent = { torrentInfoHash: 'abc', torrentTitle: 'A film 1080p' };
const tracks = { subtitleId: 'off', subtitleOffset: 2, audioTrackId: 'audio:en' };
const sameTracks = { initialSubtitleId: 'off', initialSubtitleOffset: 2, initialAudioTrackId: 'audio:en' };
const streamUrl = 'https://a.org/film';

test.each<[string, ContinueWatchingItem, CompletedDownload | null, string, object]>([
  [
    'a downloaded next episode from its start',
    episode({ ...nextUp, streamUrl, episodeTitle: 'The fifth' }),
    { ...file, episodeTitle: 'The sixth' },
    'Player',
    {
      uri: 'file:///a.mkv',
      id: 'tt2',
      imdbId: 'tt2',
      type: 'series',
      title: 'A series',
      episodeId: 'tt2:2:6',
      season: 2,
      episode: 6,
      episodeTitle: 'The sixth',
      videoType: 'progressive',
      torrentInfoHash: 'h',
    },
  ],
  [
    'the stream that was playing, with its player and tracks',
    film({ ...torrent, ...tracks, streamUrl, preferredEngine: 'mpv' }),
    null,
    'Player',
    {
      uri: streamUrl,
      id: 'tt1',
      imdbId: 'tt1',
      type: 'movie',
      title: 'A film',
      resumeTime: 60,
      ...torrent,
      ...sameTracks,
      recoverWithSourceHints: true,
      preferredEngine: 'mpv',
    },
  ],
  [
    'the same source if its URL is unknown',
    film({ ...torrent, ...tracks }),
    null,
    'Streams',
    {
      id: 'tt1',
      type: 'movie',
      title: 'A film',
      resumeTime: 60,
      ...torrent,
      ...sameTracks,
      launch: { kind: 'resume' },
    },
  ],
  [
    'the sources once the download that was playing is gone',
    film({ streamUrl: file.filePath }),
    null,
    'Streams',
    { id: 'tt1', type: 'movie', title: 'A film', resumeTime: 60, launch: { kind: 'best' } },
  ],
  [
    'the best source',
    episode({ title: '', ...tracks }),
    null,
    'Streams',
    {
      id: 'tt2',
      type: 'series',
      episodeId: 'tt2:2:5',
      resumeTime: 60,
      ...sameTracks,
      launch: { kind: 'best' },
    },
  ],
  [
    'the sources of the next episode, without the subtitles of the last',
    episode({ ...nextUp, ...tracks }),
    null,
    'Streams',
    {
      id: 'tt2',
      type: 'series',
      title: 'A series',
      episodeId: 'tt2:2:6',
      initialAudioTrackId: 'audio:en',
    },
  ],
  [
    'the next episode from a release like the last one, without the names in it',
    episode({
      ...nextUp,
      torrentTitle: 'Reel\nA.series.S02E05.The.French.Mistake.1080p',
      episodeTitle: 'The French Mistake',
      nextEpisodeTitle: 'The Italian Job',
      streamUrl,
    }),
    null,
    'Streams',
    {
      id: 'tt2',
      type: 'series',
      title: 'A series',
      episodeId: 'tt2:2:6',
      episodeTitle: 'The Italian Job',
      launch: { kind: 'best', previousRelease: 'Reel\n.S02E05..1080p' },
    },
  ],
  [
    "the next episode according to the settings, if only the last one's URL is known",
    episode({ ...nextUp, streamUrl }),
    null,
    'Streams',
    { id: 'tt2', type: 'series', title: 'A series', episodeId: 'tt2:2:6', launch: { kind: 'resume' } },
  ],
  [
    'the sources of a film that has not begun',
    film({ currentTime: 0, progress: 0 }),
    null,
    'Streams',
    { id: 'tt1', type: 'movie', title: 'A film', resumeTime: 0 },
  ],
])('resuming opens %s', (_, entry, download, route, params) => {
  const target = continueTarget(entry, download, { keepsEngine: true });
  expect([target.route, target.params]).toEqual([route, params]);
});

test('downloads and details are those of the next episode', () => {
  expect([downloadKeyOf(film()), downloadKeyOf(episode(nextUp))]).toEqual(['tt1::', 'tt2:2:6']);
  expect([detailsParamsOf(film()), detailsParamsOf(episode({ ...nextUp, nextSeason: 3 }))]).toEqual([
    { id: 'tt1', type: 'movie' },
    { id: 'tt2', type: 'series', season: 3 },
  ]);
});

test.each([
  ['the episode that was left', episode(), 'tt2:2:5', 'completed', true],
  ['only the episode before the next one', episode(nextUp), 'tt2:2:5', 'completed', false],
  ['the next episode', episode(nextUp), 'tt2:2:6', 'completed', true],
  ['half of the film', film(), 'tt1::', 'downloading', false],
] as const)('with %s on the disk', (_, entry, key, status, isSaved) => {
  const getDownload = (asked: string) => (asked === key ? ({ key, status } as DownloadRecord) : undefined);
  expect(opensDownload(entry, getDownload)).toBe(isSaved);
});
