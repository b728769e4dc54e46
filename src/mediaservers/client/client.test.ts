import { expect, test } from 'vitest';
import type { MediaServerFlavor } from '#/core/servers/mediaServerTypes';
import { HttpFailure, type HttpFunction } from '#/platform/http';
import { createFakeBackend, type FakeResponse, offline } from '../../../tests/support/fakeBackend';
import { detectServer } from './detectServer';
import { MediaServerClient } from './mediaServerClient';
import { embyMarkerSegments, techLine } from './mediaSources';

const BASE = 'http://server:8096';

const timeout = new HttpFailure('timeout', 'late');

function setUp(
  handlers: Parameters<typeof createFakeBackend>[0],
  flavor: MediaServerFlavor = 'jellyfin',
  respondsAfterMs = 0,
) {
  const server = createFakeBackend(handlers);
  const identity = { device: 'A "big", phone', deviceId: 'd', version: '1', token: 'secret' };
  const http: HttpFunction = (request) =>
    (request.timeoutMs ?? 0) < respondsAfterMs ? Promise.reject(timeout) : server.http(request);
  return { ...server, client: new MediaServerClient({ flavor, base: BASE, identity, userId: 'u', http }) };
}

const page = { headers: { 'content-type': 'text/html; charset=utf-8' }, body: '<html>' };
const elsewhere = { status: 307, headers: { location: 'http://other' } };

test.each<['GET' | 'POST', (FakeResponse | HttpFailure)[], string]>([
  ['GET', [offline(), { status: 503 }, offline(), {}], 'done'],
  ['GET', [offline(), offline()], 'media server OFFLINE'],
  ['GET', [timeout], 'media server OFFLINE'],
  ['GET', [{ status: 503 }, { status: 503 }], 'media server STARTING 503'],
  ['GET', [page], 'media server OFFLINE 200'],
  ['POST', [page], 'media server OFFLINE 200'],
  ['GET', [elsewhere], 'media server FORBIDDEN 307'],
  ['GET', [new HttpFailure('too_large', 'large')], 'media server ERROR'],
  ['POST', [offline()], 'media server OFFLINE'],
  ['POST', [{ status: 503 }], 'media server STARTING 503'],
])('how often a %s is sent (%#)', async (method, responses, outcome) => {
  const { client, requests } = setUp({ [`${method} /x`]: () => responses[requests.length - 1] ?? {} });
  const ended = await client.call(method, '/x').then(
    () => 'done',
    (error) => error.message,
  );
  expect([ended, requests.length]).toEqual([outcome, responses.length]);
});

test('no request follows a redirect to another host, or goes to a URL that only starts like the base', async () => {
  const redirects: unknown[] = [];
  const http = createFakeBackend({}).http;
  const client = new MediaServerClient({
    flavor: 'jellyfin',
    base: BASE,
    identity: { device: '', deviceId: '', version: '' },
    http(request) {
      redirects.push(request.redirect);
      return http(request);
    },
  });
  await expect(client.authenticateByName('a', 'b')).rejects.toThrow('NOT_FOUND');
  await expect(client.fetchBytes(`${BASE}/a.jpg`)).rejects.toThrow('NOT_FOUND');
  await expect(client.fetchBytes(`${BASE}1/a.jpg`)).rejects.toThrow('FORBIDDEN');
  expect(redirects).toEqual(['same-host', 'same-host']);
});

test('a server whose disks have to wake up first is not offline', async () => {
  const { client } = setUp({ 'GET /Items': () => ({}), 'POST /Items/1/PlaybackInfo': () => ({}) }, 'jellyfin', 15_000);
  expect([await client.items({}), await client.playbackInfo('1')]).toMatchObject([{ items: [] }, { sources: [] }]);
});

test("a season without a number lists its own episodes, not the whole series', and none that are missing", async () => {
  const { client, requests } = setUp({ 'GET /Shows/1/Episodes': () => ({ body: { Items: [] } }) });
  await client.episodes('1', 2);
  await client.episodes('1', { id: '7' });
  expect(requests.map(({ query }) => [query.get('season'), query.get('seasonId'), query.get('isMissing')])).toEqual([
    ['2', null, 'false'],
    [null, '7', 'false'],
  ]);
});

test('a sign-in sends no old token, and the next request sends the new one', async () => {
  const result = { body: { AccessToken: 'new', User: { Id: 7 } } };
  const { client, requests } = setUp({ 'POST /emby/Users/AuthenticateByName': () => result }, 'emby');
  await client.authenticateByName('Ada', 'pw');
  await expect(client.logout()).rejects.toThrow('NOT_FOUND');
  const header = 'MediaBrowser Client="Kinzo", Device="A  big   phone", DeviceId="d", Version="1"';
  expect(requests.map(({ headers }) => headers['X-Emby-Authorization'])).toEqual([header, `${header}, Token="new"`]);
  await expect(client.views()).rejects.toThrow('AUTH_REQUIRED');
});

test.each<[FakeResponse | HttpFailure, FakeResponse | HttpFailure, object]>([
  [{ body: { ProductName: 'Jellyfin Server', Id: 'i' } }, {}, { flavor: 'jellyfin', serverName: 'Jellyfin' }],
  [{ body: { Id: 'i' } }, { body: { Id: 'i', Version: '4.8' } }, { flavor: 'emby', serverId: 'i', version: '4.8' }],
  [{ body: { ProductName: 'Jellyfin', StartupWizardCompleted: false } }, {}, { error: 'NOT_SET_UP' }],
  [{ status: 503 }, offline(), { error: 'STARTING' }],
  [timeout, offline(), { error: 'OFFLINE' }],
  [page, page, { error: 'UNSUPPORTED' }],
  [{ body: '<html>' }, offline(), { error: 'UNSUPPORTED' }],
])('detection %#', async (jellyfin, emby, wanted) => {
  const { http } = setUp({ 'GET /System/Info/Public': () => jellyfin, 'GET /emby/System/Info/Public': () => emby });
  expect(await detectServer({ base: BASE, http })).toMatchObject(wanted);
});

test('Jellyfin is searched by both titles and the year, and Emby by each id', async () => {
  const title = { type: 'movie', imdbId: 'tt1', tmdbId: '7', title: 'Haus', originalTitle: 'House', year: 1 } as const;
  const found = { body: { Items: [{ Id: 'it', Type: 'Movie', ProviderIds: { Tmdb: '7' } }] } };
  const jellyfin = setUp({ 'GET /Items': ({ query }) => (query.get('Years') === '0,1,2' ? found : {}) });
  const emby = setUp(
    { 'GET /emby/Users/u/Items': ({ query }) => (query.get('AnyProviderIdEquals') === 'tmdb.7' ? found : {}) },
    'emby',
  );
  expect([await jellyfin.client.lookup(title), jellyfin.requests.length]).toEqual([['it'], 3]);
  expect([await emby.client.lookup(title), emby.requests.length]).toEqual([['it'], 2]);

  const failsWith = (failure: HttpFailure) =>
    setUp({ 'GET /Items': ({ query }) => (query.has('Years') ? failure : {}) }).client.lookup(title);
  await expect(failsWith(timeout), 'a large library').resolves.toEqual([]);
  await expect(failsWith(offline()), 'the server is off').rejects.toThrow('OFFLINE');
});

test.each([
  ['loose', []],
  [null, [{ Id: 'first', ParentIndexNumber: 1, IndexNumber: 1 }]],
])('a file without a season is an episode only if there is no first season: %s', async (wanted, first) => {
  const all = [...first, { Id: 'loose', IndexNumber: 3 }];
  const { client } = setUp({
    'GET /Shows/s/Episodes': ({ query }) => ({ body: { Items: query.has('season') ? first : all } }),
  });
  expect(await client.lookupEpisode('s', 1, 3)).toBe(wanted);
});

test('Dolby Vision without a decoder is requested as a conversion, with no token in its URL', async () => {
  const source = {
    Id: 'file',
    TranscodingUrl: '/Emby/videos/1/master.m3u8?a=1&&API_KEY=secret&ApiKey=secret',
    MediaStreams: [{ Type: 'Video', DvProfile: 5 }],
  };
  const { client, requests } = setUp(
    { 'POST /emby/Items/1/PlaybackInfo': () => ({ body: { MediaSources: [{}, source] } }) },
    'emby',
  );
  const { sources } = await client.playbackInfo('1');
  expect(requests.map(({ body }) => body)).toMatchObject([{}, { EnableDirectPlay: false, MediaSourceId: 'file' }]);
  expect(sources).toMatchObject([
    { transcodingUrl: `${BASE}/emby/videos/1/master.m3u8?a=1`, supportsDirectPlay: false },
  ]);
});

test('a stop that fails twice still keeps the played mark', async () => {
  const { client, requests } = setUp({});
  const report = { itemId: '1', mediaSourceId: '1', playSessionId: null, method: 'direct', positionMs: 1.9 } as const;
  await expect(client.reportStopped(report, { keepPlayed: true })).rejects.toThrow('NOT_FOUND');
  expect(requests.map(({ path }) => path.split('/').at(-2))).toEqual(['Playing', 'Playing', 'UserPlayedItems']);
});

test.each([
  [
    { Width: 3840, Height: 2160, Codec: 'hevc', VideoRange: 'HDR' },
    { Codec: 'eac3', Channels: 6 },
    '2160p HEVC HDR EAC3 5.1',
  ],
  [{ Width: 1920, Height: 800 }, { Channels: 1 }, '1080p 1ch'],
  [{ Width: 720, Height: 576 }, {}, '576p'],
  [{}, {}, ''],
])('the technical line of %o', (video, audio, line) => {
  expect(
    techLine([
      { Type: 'Video', ...video },
      { Type: 'Audio', ...audio },
    ]),
  ).toBe(line);
});

test("Emby's markers become segments only where they have an end after their start", () => {
  const chapters = Object.entries({ IntroStart: 9, IntroEnd: 3, CreditsStart: 80 }).map(
    ([MarkerType, StartPositionTicks]) => ({ MarkerType, StartPositionTicks }),
  );
  expect(embyMarkerSegments(chapters, 100)).toEqual([{ Type: 'Outro', StartTicks: 80, EndTicks: 100 }]);
  expect(embyMarkerSegments(chapters, null)).toEqual([]);
});
