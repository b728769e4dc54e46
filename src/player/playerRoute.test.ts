import { expect, test } from 'vitest';
import type { ServerPlayRef } from '#/core/servers/mediaServerTypes';
import type { HistoryItem } from '#/library/history/historyItem';
import { savedAudioChoice } from '#/library/history/historyProgressRules';
import { playingTitle, routeIdentity } from './playerRoute';
import { sourceOfConversion, sourceOfRoute } from './playerSource';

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

test('cached headers are used only if the route has no headers, not even empty ones', () => {
  const remembered = () => ({ headers: { Referer: 'https://host.test' } });
  expect(sourceOfRoute({ uri }, remembered).headers).toEqual({ Referer: 'https://host.test' });
  expect(sourceOfRoute({ uri, headers: {} }, remembered).headers).toEqual({});
});

const played = { streamUrl: 'https://old.test', torrentTitle: 'A.Release' };
const torrent = { torrentInfoHash: 'a'.repeat(40), torrentFileIdx: 1 };

test.each([
  ['the same address', { torrentTitle: 'Renamed' }, { ...played, streamUrl: uri }, 2],
  ['the same release', { torrentTitle: 'A Release' }, played, 2],
  ['the same release with other peers', { torrentTitle: 'A\n👤 9 💾 2 GB' }, { torrentTitle: 'A\n👤 12 💾 2 GB' }, 2],
  ['another release', { torrentTitle: 'B.Release' }, played, undefined],
  ['one that only its size tells', { torrentTitle: 'A\n💾 2 GB' }, { torrentTitle: 'A\n💾 3 GB' }, undefined],
  ['the same torrent', { ...torrent, torrentTitle: '9 peers' }, { ...played, ...torrent }, 2],
  ['another file of it', { ...torrent, torrentFileIdx: 2 }, { ...played, ...torrent }, undefined],
  ['what another device played', { torrentTitle: 'A.Release' }, {}, 2],
])('the subtitle offset is kept or dropped for %s', (_case, params, last, offset) => {
  const lastTime = { imdbId: 'tt1', watchedAt: '', subtitleOffset: 2, ...last };
  for (const listed of [{}, { initialSubtitleId: 'addon:a', initialSubtitleOffset: 2 }]) {
    const route = { uri, ...params, ...listed };
    expect(sourceOfRoute(route, () => null, lastTime).tracks.subtitleOffset).toBe(offset);
  }
});

test("an episode has its own audio choice, or else the last one of its series if it isn't resumed", () => {
  const row = (episode: number, rest: Partial<HistoryItem> = {}): HistoryItem => ({
    ...{ imdbId: 'tt1', season: 1, episode, watchedAt: '' },
    ...rest,
  });
  const history = [
    row(2, { currentTime: 25 }),
    row(3, { audioTrackId: 'audio:fr' }),
    row(1, { audioTrackId: 'audio:en', currentTime: 25 }),
  ];
  const audioOf = (episode: number) => savedAudioChoice(history, row(episode));
  expect([1, 2, 4].map(audioOf)).toEqual(['audio:en', undefined, 'audio:fr']);
});

test.each([
  ['another audio track', 1, 'audio:fre'],
  ['another subtitle only', 2, 'audio:eng'],
  ['the default tracks, after direct play failed', undefined, 'audio:eng'],
])('a conversion with %s keeps the audio that the viewer chose last', (_case, audioStreamIndex, audioTrackId) => {
  const audioStreams = [{ index: 2, label: 'French', language: 'fre' }];
  const ref = { audioStreams, audioStreamIndex: 2 } as ServerPlayRef;
  const source = sourceOfRoute({ uri, mediaServer: { ...ref, audioStreamIndex } }, () => null);
  const converted = sourceOfConversion(source, { url: uri, headers: {}, ref }, 0, { audioTrackId: 'audio:eng' });
  expect(converted.tracks).toEqual({ audioTrackId });
});
