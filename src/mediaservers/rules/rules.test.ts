import { expect, test } from 'vitest';
import { hostClass } from '#/core/servers/hostClass';
import type { HistoryItem } from '#/library/history/historyItem';
import { DIRECT_PLAY_PROFILE, deviceProfileFromDecoders } from '../client/deviceProfile';
import { learnAddresses, parseDiscoveryReply } from '../registry/discoveryRules';
import { bifFrameAt, parseBif } from '../thumbnails/bif';
import { tileAt, trickplayFor } from '../thumbnails/trickplay';
import { breadcrumbFor, classifyHost, normalizeAddress, probeKindFrom } from './serverAddresses';
import {
  matchByIds,
  matchEpisode,
  newerPositionSeconds,
  readServerItem,
  type ServerItem,
  serverArtChain,
  serverDetailsLine,
  serverResumeSeconds,
} from './serverItems';
import { versionGate } from './serverStatus';

test.each([
  ['  ', 'EMPTY'],
  ['192.168.1.20:8096/web/index.html#!/home', 'http://192.168.1.20:8096'],
  ['100.64.3.4:8096', 'http://100.64.3.4:8096'],
  ['NAS:8096', 'http://nas:8096'],
  [' “NAS : 8096”', 'http://nas:8096'],
  ['nas.fritz.box:8096', 'http://nas.fritz.box:8096'],
  ['Media.Example.org/Films/web/?a=1', 'https://media.example.org/Films'],
  ['HTTP://[FE80::1]:8096/emby/', 'http://[fe80::1]:8096'],
  ...['ftp://a', 'me@host', 'fe80::1', 'a:0', 'a:65536', 'a b', 'a.', '-a', 'http://', 'http:///x'].map((text) => [
    text,
    'INVALID',
  ]),
])('the typed address "%s" is %s', (typed, wanted) => {
  const result = normalizeAddress(typed, 'emby');
  expect(result.ok ? result.url : result.error).toBe(wanted);
});

test('only plain http to a public host needs a warning', () => {
  const hosts = [
    '172.32.0.1',
    '169.254.9.9',
    '100.127.255.255',
    '256.1.1.1',
    'nas.local',
    'fd12::1',
    'fc00::1',
    '[FE80::1]',
  ];
  expect(hosts.map(hostClass).join(' ')).toBe('public private vpn public private vpn public private');
  const addresses = ['http://a.org', 'https://a.org', 'http://me@10.0.0.1:80', 'http://nas:8096', 'http://nas.lan'];
  expect(addresses.map((address) => classifyHost(address).needsHttpNote)).toEqual([true, false, false, false, false]);
});

test('only a redirect to another server counts as one', () => {
  const to = (location: string) => probeKindFrom({ kind: 'redirect', location }, 'http://a:1');
  expect(['http://a:2/x', 'https://a:1/x'].map(to)).toEqual(['REDIRECTED', 'REDIRECTED']);
  expect(['HTTP://A:1/x', '/web'].map(to)).toEqual(['OFFLINE', 'OFFLINE']);
});

test('a breadcrumb names neither server, user nor item', () => {
  const base = 'https://home.example/media/emby';
  const address = `${base}/Users/${'ab'.repeat(16)}/Items/42/mediasource_7?secret=1`;
  expect(breadcrumbFor(address, base, 'OFFLINE')).toBe('media_server:Users/Items:OFFLINE');
});

test.each([
  ['jellyfin', '10.9', undefined],
  ['jellyfin', '10.10.0', undefined],
  ['jellyfin', '12', undefined],
  ['jellyfin', '10.8.13', 'TOO_OLD'],
  ['emby', '4.6.7.0', 'TOO_OLD'],
  ['jellyfin', '10.9.0-rc1', 'UNSUPPORTED'],
] as const)('%s %s: %s', (flavor, version, code) => {
  expect(versionGate(flavor, version)).toEqual(code ? { ok: false, code } : { ok: true });
});

test('a title is matched by its ids, and by its year where the id is not IMDb’s', () => {
  const items: ServerItem[] = [
    { Id: 'episode', Type: 'Episode', ProviderIds: { Imdb: 'tt1' } },
    { Id: 'bare', Type: 'Movie' },
    { Id: 'film', Type: 'Movie', ProductionYear: 2001, ProviderIds: { IMDB: ' TT1', Tmdb: '7' } },
  ];
  const match = (ids: object, yearCheck = true) => matchByIds(items, 'Movie', { year: 1999, yearCheck, ...ids });
  expect([
    match({ imdbId: 'tt1' }),
    match({ tmdbId: '7' }),
    match({ tmdbId: '7' }, false),
    match({ tvdbId: '' }),
  ]).toEqual([['film'], [], ['film'], []]);
  const double = [{ Id: 'two', ParentIndexNumber: 1, IndexNumber: 3, IndexNumberEnd: 4 }];
  expect([2, 3, 4, 5].map((episode) => matchEpisode(double, 1, episode))).toEqual([null, 'two', 'two', null]);
});

const [BEFORE, NOON, AFTER] = ['2026-01-01T10:00:00Z', '2026-01-01T12:00:00Z', '2026-01-01T14:00:00Z'] as const;

test.each<[object, string | undefined, number | null, number?]>([
  [{}, undefined, 1234],
  [{ Played: true }, undefined, 1234],
  [{ Played: true, PlaybackPositionTicks: 0 }, undefined, null],
  [{ LastPlayedDate: 'yesterday' }, undefined, null],
  [{}, '2026-01-01T10:00:00.123Z', null],
  [{}, '2026-01-01T10:00:00.122Z', 1234],
  [{ LastPlayedDate: '2026-01-01T11:00:00+0200' }, '2026-01-01T10:00:00Z', null],
  // Only opened for a moment.
  [{}, AFTER, 1234, 2],
])("the server's resume point with %o against %s is %s", (change, watchedAt, wanted, currentTime = 600) => {
  const userData = { PlaybackPositionTicks: 12_345_678_900, LastPlayedDate: '2026-01-01T10:00:00.1234567', ...change };
  const local = watchedAt ? { imdbId: 'tt1', duration: 5400, currentTime, watchedAt } : null;
  expect(serverResumeSeconds(userData, local)).toBe(wanted);
});

test.each<[string, ServerItem['UserData'], Partial<HistoryItem> | undefined, number]>([
  ['left here', { LastPlayedDate: BEFORE }, {}, 600],
  ['finished here', { LastPlayedDate: BEFORE }, { progress: 100, currentTime: 5400 }, 0],
  ['left on the server', { LastPlayedDate: AFTER }, {}, 900],
  ['finished on the server', { LastPlayedDate: AFTER, Played: true, PlaybackPositionTicks: 0 }, {}, 0],
  ['never seen here', {}, undefined, 900],
  ['opened here for a moment', { LastPlayedDate: BEFORE }, { currentTime: 50 }, 900],
  ['begun here', { LastPlayedDate: BEFORE, PlaybackPositionTicks: 0 }, { currentTime: 50 }, 50],
  ['finished on the server after that', { LastPlayedDate: AFTER, PlaybackPositionTicks: 0 }, { currentTime: 50 }, 0],
])('the resume position of an item that was last %s', (_, userData, local, seconds) => {
  const row: HistoryItem = {
    imdbId: 'tt1',
    type: 'movie',
    progress: 11,
    duration: 5400,
    currentTime: 600,
    watchedAt: NOON,
  };
  const server = { PlaybackPositionTicks: 9_000_000_000, ...userData };
  expect(newerPositionSeconds(server, local && { ...row, ...local })).toBe(seconds);
});

test('an item with invalid fields is still shown', () => {
  const item = readServerItem({
    Id: 5,
    Type: 'Episode',
    Name: {},
    Overview: ` ${'a'.repeat(401)}`,
    CommunityRating: '9',
    ProviderIds: null,
    RunTimeTicks: 59.6 * 600_000_000,
    ImageTags: { Primary: 'p' },
    SeriesId: 's',
    ParentBackdropImageTags: ['b'],
  })!;
  expect(serverDetailsLine(item)).toBe(`1h 0m\n\n${'a'.repeat(400)}…`);
  expect(serverArtChain(item)).toEqual([
    { itemId: '5', type: 'Primary', tag: 'p' },
    { itemId: 's', type: 'Backdrop', index: 0, tag: 'b' },
  ]);
});

test('only web addresses are accepted from a server, without duplicates', () => {
  const replies = ['{"Address":" http://a:1/ "}', '{"Address":"a:1"}', 'null', '<'];
  expect(replies.map(parseDiscoveryReply)).toEqual(['http://a:1', null, null, null]);
  const info = { LocalAddresses: ['HTTP://A/', 'http://b', 'file:///c'], RemoteAddresses: 'http://B' };
  expect(learnAddresses('emby', info, 'http://a')).toEqual({ local: ['http://b'], remote: [] });
  expect(learnAddresses('jellyfin', info, 'http://a')).toEqual({ local: [], remote: [] });
});

test('the device profile lists the codecs that the decoders play well', () => {
  const decoder = (mime: string, hardware: boolean) => ({ mime, hardware, maxWidth: 0, maxHeight: 0, main10: false });
  const [avc, hevc] = [decoder('video/avc', false), decoder('video/hevc', true)];
  const profile = deviceProfileFromDecoders([decoder('video/av01', false), hevc, avc], false);
  expect(profile.DirectPlayProfiles[0]?.VideoCodec).toBe('h264,hevc');
  expect(profile.CodecProfiles).toMatchObject([
    { Codec: 'hevc', Conditions: [{ Property: 'VideoBitDepth', Value: '8' }, { Property: 'VideoRangeType' }] },
  ]);
  expect(deviceProfileFromDecoders([hevc], false)).toBe(DIRECT_PLAY_PROFILE);
});

test('the smallest usable sheets are taken, and a position beyond them shows the nearest tile', () => {
  const size = { TileWidth: 3, TileHeight: 2, ThumbnailCount: 11, Interval: 1000 };
  const info = trickplayFor({ file: { 640: size, 320: size, 160: { ...size, ThumbnailCount: 0 } } }, 'file')!;
  expect(info.width).toBe(320);
  expect([-5, 5999, 99_000].map((ms) => Object.values(tileAt(info, ms)).join())).toEqual(['0,0,0', '0,2,1', '1,1,1']);
});

test('a BIF file returns only its complete images', () => {
  const bytes = new Uint8Array(100);
  bytes.set([0x89, 0x42, 0x49, 0x46, 0x0d, 0x0a, 0x1a, 0x0a, 0, 0, 0, 0, 3]);
  new Uint32Array(bytes.buffer, 64, 8).set([5, 96, 10, 98, 15, 100, 0, 900]);
  const frames = parseBif(bytes)!;
  expect([0, 9999, 10_000, 99_000].map((ms) => bifFrameAt(frames, ms)?.start)).toEqual([96, 96, 98, 98]);
  expect([bytes.subarray(0, 90), bytes.subarray(1)].map(parseBif)).toEqual([null, null]);
});
