import { expect, test } from 'vitest';
import { playingTitle, routeIdentity } from './playerRoute';
import { sourceOfRoute } from './playerSource';

const uri = 'https://host.test/film.mp4';

test.each([
  [{ id: 'other', episodeId: 'tt0944947:3:7' }, ['tt0944947', 3, 7]],
  [{ id: 'other', episodeId: 'tt123456:1:2' }, ['other', undefined, undefined]],
  [{ imdbId: 'tt7654321', episodeId: 'tt0944947:3:7', season: 0 }, ['tt7654321', 0, 7]],
])('the route %j plays %j', (route, identity) => {
  expect(Object.values(routeIdentity({ uri, ...route }))).toEqual(identity);
});

test.each([
  [{ season: 1, episode: 2, episodeTitle: 'Pilot' }, 'S1E2 - Pilot'],
  [{ season: 1, episode: 2 }, 'Name'],
  [{ episodeTitle: 'Evening news' }, 'Evening news'],
])('what plays with %j is called %j', (route, name) => {
  expect(playingTitle({ uri, title: 'Name', ...route })).toBe(name);
});

test('remembered headers are for a route that brings none, not even empty ones', () => {
  const remembered = () => ({ headers: { Referer: 'https://host.test' } });
  expect(sourceOfRoute({ uri }, remembered).headers).toEqual({ Referer: 'https://host.test' });
  expect(sourceOfRoute({ uri, headers: {} }, remembered).headers).toEqual({});
});
