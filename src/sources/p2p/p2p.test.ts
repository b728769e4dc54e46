import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createStore } from 'zustand';
import type { InstalledAddon } from '#/addons/addonTypes';
import type { AddonsState } from '#/addons/list/addonStoreTypes';
import { isSecretUrl } from '#/core/servers/secretBases';
import { DEFAULT_SETTINGS } from '#/core/settings/profileSettings';
import { createTestP2p } from '../../../tests/support/testP2p';
import { createSourceScan } from '../search/sourceScan';
import type { SourceNotice } from '../sourceNotices';
import { createP2pPick } from './p2pPick';
import { wasNoSharers } from './p2pService';
import { normalizeServerUrl, p2pSourceOf, serverName } from './p2pSources';

const [A, B] = ['a'.repeat(40), 'b'.repeat(40)];
const READY = { phase: 'ready', url: 'http://127.0.0.1:7/torrent/1' };

vi.spyOn(console, 'log').mockImplementation(() => {});
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function setUp(options?: Parameters<typeof createTestP2p>[0]) {
  const p2p = createTestP2p(options);
  const notices: SourceNotice[] = [];
  return { ...p2p, notices, pick: createP2pPick(p2p.service, (notice) => notices.push(notice)) };
}

const magnet = `magnet:?xt=urn:btih:no&xt=urn:btih:${A.toUpperCase()}&so=1,2&so=3&tr=udp%3A//t&tr=udp://t&tr=wss://w&x.fn=+a%20b`;

test.each([
  [
    { url: magnet, fileIdx: 9 },
    { infoHash: A, fileIdx: 3, trackers: ['udp://t'], fileName: '+a b' },
  ],
  [
    { url: magnet, infoHash: A, sources: [' tracker:http://s', 'dht:x'] },
    { fileIdx: 3, trackers: ['http://s', 'udp://t'] },
  ],
  [
    { url: magnet, infoHash: B, filename: ' f ' },
    { infoHash: B, fileIdx: null, trackers: [], fileName: 'f' },
  ],
])('the torrent of %j', (stream, source) => {
  expect(p2pSourceOf(stream)).toMatchObject(source);
});

test.each([
  [' 192.168.1.10:11470/ ', 'http://192.168.1.10:11470'],
  ['HTTPS://Host/path//', 'https://Host/path'],
  ['ftp://host', null],
  ['a host', null],
  ['javascript:alert(1)', null],
  [' ', null],
])('"%s" as a server is %s', (typed, address) => {
  expect(normalizeServerUrl(typed)).toBe(address);
});

test.each([
  ['http://ada:p@ss@host:11470/path', 'host:11470/path'],
  ['https://host/@home', 'host/@home'],
])('the settings show %s as %s', (server, name) => {
  expect(serverName(server)).toBe(name);
});

test('the first server that responds plays it, without consent, and its URL stays private', async () => {
  const { service, pick, world } = setUp({ enabled: false });
  for (const server of ['down', 'up', 'up/']) service.addServer(server);
  world.online = ['http://up'];
  const url = `http://up/${A}/-1?tr=udp%3A%2F%2Ft`;
  expect(await pick.prepare({ infoHash: A, sources: ['tracker:udp://t'] })).toMatchObject({ stream: { url } });
  expect(isSecretUrl(url)).toBe(true);
  expect(service.store.getState().serverStatus).toEqual({ 'http://down': 'offline', 'http://up': 'online' });
});

test('an address without a streaming server falls back to the torrent engine', async () => {
  const { service, pick, world } = setUp();
  for (const server of ['router', 'untyped']) service.addServer(server);
  Object.assign(world, {
    online: ['http://router', 'http://untyped'],
    responses: {
      'http://router/heartbeat': { headers: { 'content-type': 'text/html; charset=utf-8' } },
      'http://untyped/heartbeat': { text: () => '<!doctype html>' },
    },
    statuses: { [A]: READY },
  });
  expect(await pick.prepare({ infoHash: A })).toMatchObject({ kind: 'play', stream: { url: READY.url } });
  expect(service.store.getState().serverStatus).toEqual({
    'http://router': 'offline',
    'http://untyped': 'offline',
  });
});

test.each([
  ['no engine', { hasEngine: false }, false, {}, 'refused', []],
  ["no consent for the app's own pick", { enabled: false }, true, {}, 'refused', []],
  ['mobile data', { isWifi: false }, false, {}, 'declined', ['Mobile data']],
  ['no sharers', {}, false, { verdict: 'no_sharers' }, 'no-sharers', ['Cannot play this source']],
  ["no sharers for the app's own pick", {}, true, { verdict: 'no_sharers' }, 'no-sharers', []],
  ['a failing engine', {}, true, { phase: 'failed' }, 'failed', ['Cannot play this source']],
  ['a full disk', {}, true, { phase: 'failed', verdict: 'no_space' }, 'no-space', ['Cannot play this source']],
])('%s', async (_case, options: object, quiet, status, kind, titles) => {
  const { pick, world, notices } = setUp(options);
  Object.assign(world, { statuses: { [A]: status } }, options);
  expect(await pick.prepare({ infoHash: A }, { quiet })).toEqual({ kind });
  expect(notices.map(({ title }) => title)).toEqual(titles);
  expect([world.open.size, pick.store.getState().connecting]).toEqual([0, null]);
});

test('consent is asked until it is given, and the stream stays open until the player releases it', async () => {
  const { service, engine, pick, world, notices } = setUp({ enabled: false });
  const declined = pick.prepare({ infoHash: A });
  await vi.advanceTimersByTimeAsync(0);
  notices[0]?.onUnanswered?.();
  expect(await declined).toEqual({ kind: 'declined' });

  const prepared = pick.prepare({ infoHash: A });
  await vi.advanceTimersByTimeAsync(0);
  notices[1]?.actions?.[1]?.onPress?.();
  await vi.advanceTimersByTimeAsync(600);
  expect(pick.store.getState().connecting).toBe('Connecting · 2 peers · 2 KB/s');
  expect(engine.start).toHaveBeenCalledWith('balanced', 2 * 1024 ** 3);
  world.statuses[A] = READY;
  await vi.advanceTimersByTimeAsync(250);
  expect(await prepared).toMatchObject({ stream: { url: READY.url } });
  service.releaseP2pUrl('http://other');
  expect(world.open.size).toBe(1);
  service.releaseP2pUrl(READY.url);
  expect(world.open.size).toBe(0);
});

test('a torrent dropped by the engine is reopened for its player, unless another one has replaced it', async () => {
  const { service, pick, world } = setUp();
  world.statuses[A] = READY;
  await pick.prepare({ infoHash: A });
  const tried = pick.prepare({ infoHash: B });
  await vi.advanceTimersByTimeAsync(300);
  world.statuses[A] = { ...READY, url: 'http://127.0.0.1:1/again' };
  const reopened = service.reopenP2pUrl(READY.url);
  pick.cancel();
  await vi.advanceTimersByTimeAsync(300);
  expect([await tried, await reopened]).toMatchObject([{ kind: 'cancelled' }, { url: 'http://127.0.0.1:1/again' }]);
  service.releaseP2pUrl(READY.url);
  expect([world.open.size, await service.reopenP2pUrl(READY.url)]).toEqual([0, null]);

  world.statuses[A] = READY;
  world.statuses[B] = { ...READY, url: 'http://127.0.0.1:1/other' };
  for (const infoHash of [A, B]) await pick.prepare({ infoHash });
  expect([await service.reopenP2pUrl(READY.url), [...world.open]]).toEqual([null, [B]]);
});

test.each<[string, (p2p: ReturnType<typeof setUp>) => unknown, string[]]>([
  ['Cancel', ({ pick }) => pick.cancel(), []],
  ['switching P2P off', ({ service }) => service.saveP2pSettings({ enabled: false }), []],
  ['another pick', ({ pick }) => pick.prepare({ infoHash: B }), [B]],
])('%s ends a wait without a notice', async (_case, act, stillOpen) => {
  const p2p = setUp();
  const waiting = p2p.pick.prepare({ infoHash: A });
  await vi.advanceTimersByTimeAsync(300);
  act(p2p);
  await vi.advanceTimersByTimeAsync(300);
  expect(await waiting).toEqual({ kind: 'cancelled' });
  expect([[...p2p.world.open], p2p.notices]).toEqual([stillOpen, []]);
});

test('torrents without peers are remembered until they play, and reported once without their names', async () => {
  const { service, pick, world, report } = setUp();
  world.statuses = { [A]: { verdict: 'no_sharers', peers_seen: 1.5 }, [B]: { verdict: 'no_sharers' } };
  for (const infoHash of [A, B]) await pick.prepare({ infoHash });
  expect(wasNoSharers(service.store.getState(), { url: `magnet:?xt=urn:btih:${B}` })).toBe(true);
  const context = 'src=p2p peers=-1 seen=2 trackers=-1/-1 ready_ms=-1 verdict=no_sharers';
  expect(report.mock.calls).toEqual([[{ errorType: 'p2p_info', message: 'no_sharers', stage: 'p2p', context }]]);
  world.statuses[A] = READY;
  await pick.prepare({ infoHash: A });
  expect(service.store.getState().noSharers).toEqual([B]);
});

test("a season's torrent without a file number is opened with the episode's id", async () => {
  const { service, engine, pick, world } = setUp();
  world.statuses[A] = READY;
  const open = vi.spyOn(engine, 'open');
  const addons: InstalledAddon[] = [{ id: 'a', sortOrder: 0, enabled: true, manifestUrl: 'a', manifest: { id: 'a' } }];
  const queryAllStreams: AddonsState['queryAllStreams'] = async (_type, _id, onRows, _onFailed, onOutcome) => {
    onRows?.([{ infoHash: A, addonId: 'a', foundForId: 'tt1:1:5' }], 'a');
    onOutcome?.('a', 'answered');
    return [];
  };
  const scan = createSourceScan({
    addons: createStore(() => ({ addons, activeAddons: addons, queryAllStreams })),
    settings: createStore(() => ({ settings: DEFAULT_SETTINGS })),
    readNetwork: async () => ({ isConnected: true, isWifi: true }),
    p2pAvailable: service.p2pAvailable,
  });
  await scan.start({ titleId: 'tt1', names: [], type: 'series', videoIds: ['tt1:1:5'] });
  await pick.prepare(scan.store.getState().orderedRows[0]!);
  expect(JSON.parse(open.mock.calls[0]![0])).toMatchObject({ file_idx: null, video_id: 'tt1:1:5' });
});

test('a cache that could not be cleared is not reported as empty', async () => {
  const { service, engine } = setUp();
  engine.clearCache.mockResolvedValueOnce(-1).mockRejectedValueOnce(new Error('gone'));
  expect([await service.clearP2pCache(), await service.clearP2pCache()]).toEqual(['busy', 'failed']);
});
