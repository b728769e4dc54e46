import { expect, test } from 'vitest';
import type { PlayerError } from '#/playback/engineTypes';
import type { PlayerRouteParams } from '#/ui/navigation/routes';
import { sourceOfRoute } from '../playerSource';
import { automaticWayBack, streamsReturnParams } from './failureRoutes';

const uri = 'https://host.test/film.mp4';
const byApp = { sourcePick: { index: 0, total: 5, byViewer: false } };
const remembered = { recoverWithSourceHints: true, torrentTitle: 'A.Release' };
const dead: PlayerError = { code: 'http', message: 'Gone.', deadAtStart: true };
const forList = { ...dead, deadLinkPicker: true };

function facts(params: Partial<PlayerRouteParams>, inParty = false) {
  const route = { uri, id: 'tt0944947', type: 'series', ...params };
  return { route, source: sourceOfRoute(route, () => null), autoSwitch: true, inParty };
}

test.each([
  ['a remembered link', facts({ ...remembered, ...byApp }), dead, false, 'refind'],
  ["the app's pick", facts(byApp), dead, false, 'advance'],
  ["the viewer's pick", facts({}), forList, false, 'deadLink'],
  ['the fourth in a row', facts({ ...byApp, failedSources: { urls: ['a', 'b', 'c'], keys: [] } }), dead, false, null],
  ['a download', facts({ ...byApp, uri: 'file:///film.mp4' }), dead, false, null],
  ['in a party', facts(byApp, true), dead, false, null],
  ['a dead link without a connection', facts({}), forList, true, null],
])('%s that fails', (_, known, error, offline, way) => {
  expect(automaticWayBack(error, offline, known)).toBe(way);
});

test('each way back carries the episode, the place and what it needs of the failed source', () => {
  const known = facts({ ...byApp, season: 3, episode: 7, resumeTime: 40, torrentInfoHash: 'AB', torrentFileIdx: 1 });
  const episode = {
    id: 'tt0944947',
    type: 'series',
    episodeId: 'tt0944947:3:7',
    season: 3,
    episode: 7,
    resumeTime: 40,
  };
  const release = { torrentInfoHash: 'AB', torrentFileIdx: 1 };
  const failed = { urls: [uri], keys: ['ab:1'], reason: 'Gone.' };
  const list = { ...episode, ...release, chooseSource: true, forceAutoPlay: false };

  expect(streamsReturnParams('choose', known, 95, dead)).toEqual({ ...list, resumeTime: 95 });
  expect(streamsReturnParams('advance', known, 40, dead)).toEqual({
    ...episode,
    failedStreamUrl: uri,
    advanceFrom: failed,
  });
  expect(streamsReturnParams('deadLink', known, 40, dead)).toEqual({
    ...list,
    deadLinkUrl: uri,
    deadLinkFrom: { ...failed, viaDeadLinkList: true },
  });
  expect(streamsReturnParams('refind', known, 40, dead)).toEqual({
    ...episode,
    ...release,
    failedStreamUrl: uri,
    savedPickByApp: true,
    forceAutoPlay: true,
  });
});

test("a channel's other sources are asked for as a channel's", () => {
  const channel = facts({ id: 'news-one', type: 'tv' });
  expect(streamsReturnParams('choose', channel, 0, dead)).toMatchObject({ id: 'news-one', type: 'tv' });
});
