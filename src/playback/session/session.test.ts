import { expect, test } from 'vitest';
import { detectStreamType } from '#/addons/streams/streamType';
import { playerEpisodeLine } from '../episodeLine';
import { playerAudioProps } from '../view/playerAudioSettings';
import { initAudioDecoderCapabilities } from './decoderCapabilities';
import { describeAndroidEngineRouting } from './engineRouting';
import { buildPlayerSession, resolvePlayerSession } from './playerSession';
import { classifyStreamSource } from './streamKinds';

const AUTO = { videoPlayerEngine: 'auto' } as const;
const FILE = 'https://host.test/film.mkv';

test.each([
  [{ url: 'HTTPS://host.test/a', infoHash: 'abc' }, 'http'],
  [{ url: 'file:///films/a.mkv' }, 'local'],
  [{ infoHash: 'abc', externalUrl: 'https://a.test' }, 'magnet'],
  [{ url: 'magnet:?xt=urn:btih:abc' }, 'magnet'],
  [{ ytId: 'abc' }, 'external'],
  [{ url: 'FILE:///films/a.mkv' }, 'unknown'],
])('%j is %s, and only web and file addresses get a session', (stream, kind) => {
  expect(classifyStreamSource(stream)).toBe(kind);
  expect(resolvePlayerSession(stream, AUTO) !== null).toBe(kind === 'http' || kind === 'local');
});

test.each([
  ['https://a.test/x.M3U8?token=1', 'hls'],
  ['https://a.test/dash/x', 'dash'],
  ['https://a.test/x.mpd?from=x.m3u8', 'hls'],
  ['https://a.test/x.mp4', 'progressive'],
])('%s is %s', (url, type) => expect(detectStreamType(url)).toBe(type));

test("a stream's own headers replace the default in any case, and its range never reaches the view", () => {
  const request = { ' user-agent ': 'Own', Range: 'bytes=0-1', Referer: ' ' };
  const response = { 'content-type': 'video/mp4', range: 'kept' };
  const session = resolvePlayerSession({ url: FILE, behaviorHints: { proxyHeaders: { request, response } } }, AUTO);
  expect(session?.primary.headers).toEqual({ 'user-agent': 'Own' });
  expect(session?.primary.responseHeaders).toEqual(response);
});

test.each([
  ['Show.S01E01.1080p.H.264.Hi10P.DV', {}, 'unsupported-video-codec', true],
  ['Show_H264_10bit', {}, 'exo-capable', false],
  ['Film HEVC 10bit DVDRip', {}, 'exo-capable', false],
  ['Film TrueHD', {}, 'undecodable-audio', true],
  ['Film TrueHD DTS-HD', { truehd: true }, 'exo-capable', false],
  ['Film DTS-HD', { url: 'https://host.test/a.m3u8' }, 'exo-capable', false],
  ['Film 2160p DV P7 TrueHD', {}, 'dv-profile-7', true],
  ['Film Dolby Vision FEL TrueHD', { canConvertP7: true }, 'dv-p7-convert', false],
  ['Film DoVi DTS.X', {}, 'dv-with-undecodable-audio', true],
  ['Film DV', {}, 'dv-native-on-exo', false],
])('%s with %j starts as %s', (name, info, reason, preferMpv) => {
  const { url, ...device } = { url: FILE, truehd: false, dtsHd: false, canConvertP7: false, ...info };
  expect(describeAndroidEngineRouting({ url, name }, device)).toEqual({ reason, preferMpv });
});

test("the engine is the source's, else the setting's, else chosen by the release and the device", async () => {
  const source = { uri: FILE, releaseTitle: 'Film TrueHD' };
  expect(buildPlayerSession(source, AUTO)).toMatchObject({ preferredEngine: 'mpv', allowMpvFallback: true });
  expect(buildPlayerSession({ ...source, preferredEngine: 'exo' }, AUTO).preferredEngine).toBe('exo');
  const pinned = buildPlayerSession(source, { videoPlayerEngine: 'exo' });
  expect(pinned).toMatchObject({ preferredEngine: 'exo', allowMpvFallback: false });
  await initAudioDecoderCapabilities({ getAudioDecoderCapabilities: () => Promise.reject(new Error('no answer')) });
  expect(buildPlayerSession(source, AUTO).preferredEngine).toBe('mpv');
  await initAudioDecoderCapabilities({ getAudioDecoderCapabilities: async () => ({ truehd: true }) });
  expect(buildPlayerSession(source, AUTO).preferredEngine).toBe('exo');
});

test('an unknown kind of URL is passed on unchanged', () => {
  const session = buildPlayerSession({ uri: 'content://film', headers: { Range: 'x' }, infoHash: 'abc' }, AUTO);
  expect(session).toMatchObject({ preferredEngine: 'exo', primary: { url: 'content://film', infoHash: 'abc' } });
  expect(session.primary.headers).toEqual({ Range: 'x' });
});

test('stereo wins over passthrough', () => {
  const sound = (audioChannels: 'auto' | 'stereo') =>
    playerAudioProps({ audioChannels, audioPassthrough: true, nightMode: false });
  expect(sound('stereo')).toMatchObject({ stereoDownmix: true, audioPassthrough: false });
  expect(sound('auto')).toMatchObject({ stereoDownmix: false, audioPassthrough: true });
});

test.each([
  ['01', '2', 'Episode 2', 'S1 E2'],
  [1, 2, 'Ep. 3', 'S1 E2 · Ep. 3'],
  [0, 2, ' Pilot ', 'S0 E2 · Pilot'],
  ['', 2, 'Pilot', null],
  [1, -1, 'Pilot', null],
])('season %j, episode %j, %j reads %j', (season, episode, name, line) => {
  expect(playerEpisodeLine(season, episode, name)).toBe(line);
});
