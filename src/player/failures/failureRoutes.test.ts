import { expect, test } from 'vitest';
import type { PlayerError } from '#/playback/engineTypes';
import { sourceOfRoute } from '../playerSource';
import { automaticReturn, sourceInfo, streamsReturnParams } from './failureRoutes';

const uri = 'https://host.test/film.mp4';
const byApp = { sourcePick: { index: 0, total: 5, byViewer: false } };
const dead: PlayerError = { code: 'http', message: 'Gone.', next: 'markedInList' };

test.each([
  [
    { recoverWithSourceHints: true, torrentTitle: 'A.Release', ...byApp },
    { canFindAgain: true, appPick: true },
  ],
  [{ recoverWithSourceHints: true }, { canFindAgain: false, appPick: false, failedBefore: 0 }],
  [
    { uri: 'file:///film.mp4', failedSources: { urls: ['a', 'b'], keys: [] } },
    { isLocal: true, failedBefore: 2 },
  ],
])('of a source opened with %j the engine knows %j', (params, info) => {
  const route = { uri, ...params };
  const profile = { autoSwitch: true, inParty: false };
  expect(
    sourceInfo(
      route,
      sourceOfRoute(route, () => null),
      profile,
    ),
  ).toMatchObject({ ...profile, ...info });
});

test('an error returns to the sources automatically, but not offline', () => {
  expect([automaticReturn(dead, false), automaticReturn(dead, true)]).toEqual(['markedInList', null]);
  expect(automaticReturn({ ...dead, next: 'shownNoneLeft' }, false)).toBeNull();
});

test('each return to the sources passes the episode, the position and the required details of the failed source', () => {
  const title = { id: 'tt0944947', type: 'series', season: 3, episode: 7, episodeTitle: 'The Bear' };
  const release = { torrentInfoHash: 'AB', torrentFileIdx: 1 };
  const route = { uri, ...byApp, ...title, ...release, resumeTime: 40 };
  const source = sourceOfRoute(route, () => null);
  const episode = { ...title, episodeId: 'tt0944947:3:7', resumeTime: 40 };
  const failed = { urls: [uri], keys: ['ab:1'], reason: 'Gone.' };

  expect(streamsReturnParams('chosen', route, source, 95, dead)).toEqual({
    ...episode,
    ...release,
    resumeTime: 95,
    launch: { kind: 'choose' },
  });
  expect(streamsReturnParams('nextSource', route, source, 40, dead)).toEqual({
    ...episode,
    launch: { kind: 'nextSource', failed },
  });
  expect(streamsReturnParams('markedInList', route, source, 40, dead)).toEqual({
    ...episode,
    ...release,
    launch: { kind: 'choose', deadLinks: { ...failed, viaDeadLinkList: true } },
  });
  expect(streamsReturnParams('findAgain', route, source, 40, dead)).toEqual({
    ...episode,
    ...release,
    launch: { kind: 'findAgain', failedUrl: uri, wasPickedByApp: true },
  });
});

test('the other sources of a channel are requested with its type', () => {
  const route = { uri, id: 'news-one', type: 'tv' };
  const source = sourceOfRoute(route, () => null);
  expect(streamsReturnParams('chosen', route, source, 0, dead)).toMatchObject({ id: 'news-one', type: 'tv' });
});
