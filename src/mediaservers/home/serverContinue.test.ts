import { expect, test } from 'vitest';
import { withResolvedImdb } from '../play/serverImdb';
import { imdbOfServerItem, type ServerItem } from '../rules/serverItems';
import { type ContinueLists, serverContinueEntries } from './serverContinue';

const begun = (day: number) => ({ PlaybackPositionTicks: 3e8, LastPlayedDate: `2026-01-0${day}T10:00:00.1234567Z` });
const film = (Id: string, day: number, Imdb = ''): ServerItem => ({
  Id,
  Type: 'Movie',
  ProviderIds: { Imdb },
  RunTimeTicks: 12e8,
  UserData: begun(day),
});
const episode = (SeriesId: string, IndexNumber: number): ServerItem => ({
  Id: `${SeriesId}${IndexNumber}`,
  Type: 'Episode',
  SeriesId,
  ParentIndexNumber: 1,
  IndexNumber,
  UserData: begun(2),
});

test('each title is listed once, as it was last played, and a series in progress on one server has no next episode on another', () => {
  const servers: ContinueLists[] = [
    {
      entryId: 'a',
      resume: [film('old', 1, 'tt1'), episode('s', 2), film('own', 4)],
      nextUp: [],
      seriesImdb: { s: 'tt2' },
    },
    {
      entryId: 'b',
      resume: [film('new', 3, 'tt1')],
      nextUp: [episode('same', 3), episode('other', 1)],
      seriesImdb: { same: 'tt2', other: 'tt3' },
    },
  ];
  expect(serverContinueEntries(servers)).toMatchObject([
    { key: 'tt1::', entryId: 'b', progress: 25, positionSec: 30 },
    { key: 'tt2:1:2', nextUp: false },
    { key: 'tt3:1:1', nextUp: true, positionSec: 0 },
  ]);
  expect(serverContinueEntries(servers, { includeUnmatched: true })[0]?.key).toBe('a:own');
});

test('an item without an IMDb id gets it from the backend by its other ids', async () => {
  const imdbIds: Record<string, string> = {
    'movie tmdb:603': 'tt9',
    'series tvdb:1': 'tt8',
    'movie tmdb:2': 'kitsu:1',
  };
  const items: ServerItem[] = [
    { Id: 'a', Type: 'Movie', ProviderIds: { TMDB: ' 603 ', Tvdb: '1', imdb: '' } },
    { Id: 'b', Type: 'Series', ProviderIds: { Tmdb: '603', Tvdb: '1' } },
    { Id: 'c', Type: 'Movie', ProviderIds: { Tmdb: '2' } },
    { Id: 'd', Type: 'Movie', ProviderIds: { Tmdb: '3' } },
  ];
  const resolved = await withResolvedImdb(
    items,
    async (kind, id) => imdbIds[`${kind} ${id}`] ?? Promise.reject(new Error()),
  );
  expect(resolved.map(imdbOfServerItem)).toEqual(['tt9', 'tt8', null, null]);
});
