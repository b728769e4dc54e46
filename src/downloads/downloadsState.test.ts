import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AddonStream } from '#/addons/addonTypes';
import { sourceIdOf } from '#/addons/streams/sourceIdentity';
import { systemClock } from '#/core/clock';
import { createStorage } from '#/core/storage';
import { createMemoryStore } from '#/platform/storage/store';
import { createTestDevice, testRequest } from '../../tests/support/testDownloads';
import { INTERRUPTED } from './downloadErrors';
import { findRetrySource } from './downloadRetry';
import { createDownloadStore } from './downloadStore';
import { createDownloadsState } from './downloadsState';
import type { DownloadRecord } from './downloadTypes';

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => void vi.useRealTimers());

const FRESH = { name: 'One', url: 'https://host.test/fresh', behaviorHints: { proxyHeaders: { request: { a: 'b' } } } };

function setUp(device = createTestDevice(), loadManager = async () => device.runApp()) {
  const network = { isConnected: true, isWifi: true };
  const queryStreams = vi.fn(async (_type: string, _id: string): Promise<AddonStream[]> => [FRESH]);
  const state = createDownloadsState({
    records: device.records,
    isAvailable: true,
    loadManager,
    queryStreams,
    isWifiOnly: () => true,
    fetchNetworkState: async () => network,
  });
  state.setProfile('ann');
  return { device, network, queryStreams, ...state, ...state.store.getState() };
}

async function setUpFailed() {
  const world = setUp();
  await world.startDownload(testRequest('a', { type: 'series', season: 0, episode: 2, ext: 'mkv' }));
  world.device.task('a').report.error('HTTP 403', 403);
  return world;
}

test('the list follows the active profile, and progress replaces only its own record', async () => {
  const { device, store, setProfile, startDownload, getDownload } = setUp();
  await Promise.all([startDownload(testRequest('a')), startDownload(testRequest('b'))]);
  const other = getDownload('b::');
  device.task('a').report.progress(5, 10);
  expect(getDownload('a::')?.bytesDownloaded).toBe(5);
  expect(getDownload('b::')).toBe(other);

  setProfile(null);
  device.finish(device.task('a'));
  expect([store.getState().downloads, await startDownload(testRequest('c'))]).toEqual([[], 'unavailable']);
  setProfile('ann');
  expect(getDownload('a::')?.status).toBe('completed');
});

test('after a restart, the queue of another profile moves on, and both slots are for all profiles', async () => {
  const device = createTestDevice();
  const manager = device.runApp();
  for (const id of ['a', 'b', 'c']) await manager.startDownload(testRequest(id, { profileId: 'bob' }));
  const { startDownload } = setUp(device);
  await startDownload(testRequest('d'));
  expect([device.states('bob'), device.states()]).toEqual([['downloading', 'downloading', 'waiting'], ['waiting']]);
  device.finish(device.task('a', 'bob'));
  expect([device.states('bob'), device.states()]).toEqual([['completed', 'downloading', 'queued'], ['waiting']]);
});

test('of its source’s address a record keeps nothing, also one of an earlier version, and its row knows it again', () => {
  const row = { addonId: 'box', url: 'https://box.test/secret/a.mp4' } as AddonStream;
  const storage = createStorage(createMemoryStore());
  storage.setJSON('downloads_ann', [{ key: 'a::', sourceId: `box-${row.url}` }]);
  const records = createDownloadStore(storage, systemClock);
  expect(storage.getItem('downloads_ann')).not.toContain('secret');
  expect(records.get('ann', 'a::')?.sourceId).toBe(sourceIdOf(row, 0));
});

test('a kid has those downloads that are known to be for kids, whoever saved them in that profile', async () => {
  const { device, store, setProfile, completeTitles, startDownload, getExistingDownload } = setUp();
  const { titles } = device.testControls;
  titles.set('movie/pip', { id: 'pip', name: 'Pip' }).set('series/mochi', { id: 'mochi', name: 'Mochi' });
  titles.set('movie/crime', { id: 'crime', name: 'Crime', genres: ['Crime'] });
  for (const id of ['pip', 'crime', 'later']) {
    await startDownload(testRequest(id));
    device.finish(device.task(id));
  }
  await startDownload(testRequest('mochi', { type: 'anime', season: 1, episode: 1 }));
  const shown = () => store.getState().downloads.map(({ imdbId }) => imdbId);
  titles.clear();
  setProfile('ann', true);
  expect([shown(), await getExistingDownload('crime::')]).toEqual([['pip', 'mochi'], null]);

  titles.set('movie/later', { id: 'later', name: 'Later' });
  completeTitles();
  await vi.waitFor(() => expect(shown()).toEqual(['pip', 'later', 'mochi']));
  setProfile('ann');
  expect(shown()).toEqual(['pip', 'crime', 'later', 'mochi']);
});

test('a kid has what it saves itself, also where nothing can be found out about the title', async () => {
  const { device, store, setProfile, startDownload } = setUp();
  await startDownload(testRequest('before'));
  device.finish(device.task('before'));
  setProfile('ann', true);
  expect(store.getState().downloads).toEqual([]);
  await startDownload(testRequest('new'));
  await startDownload(testRequest('before'));
  expect(store.getState().downloads.map(({ imdbId }) => imdbId)).toEqual(['before', 'new']);
});

test('what a kid saved with an earlier version is there offline, unless an adult has had the profile since', async () => {
  const { device, store, setProfile, startDownload, getDownload } = setUp();
  setProfile('tim', true);
  await startDownload(testRequest('old'));
  device.records.upsert('tim', { ...getDownload('old::')!, isForKids: undefined });
  for (const [isKid, count] of [
    [true, 1],
    [false, 1],
    [true, 0],
  ] as const) {
    setProfile(null);
    setProfile('tim', isKid);
    expect(store.getState().downloads).toHaveLength(count);
  }
});

test("a new account gets the guest's downloads, and a later guest does not write over their files", async () => {
  const { device, store, setProfile, adoptGuestDownloads, startDownload } = setUp();
  setProfile('guest');
  await Promise.all([startDownload(testRequest('a')), startDownload(testRequest('b'))]);
  device.finish(device.task('a', 'guest'));

  setProfile(null);
  adoptGuestDownloads('ann');
  setProfile('ann');
  await vi.waitFor(() => expect(store.getState().downloads).toHaveLength(2));
  expect([device.states(), device.states('guest'), device.tasks.size]).toEqual([['completed', INTERRUPTED], [], 0]);

  setProfile('guest');
  await startDownload(testRequest('a'));
  expect(device.record('a', 'guest').filePath).not.toBe(device.record('a').filePath);
});

test('what was saved by a profile that is gone leaves the disk, and only that', async () => {
  const { device, setProfile, removeAllOf, startDownload } = setUp();
  await startDownload(testRequest('a'));
  setProfile('bob');
  await startDownload(testRequest('b'));
  removeAllOf('ann');
  await vi.waitFor(() => expect(device.states('ann')).toEqual([]));
  expect([device.states('bob'), device.tasks.size]).toEqual([['queued'], 1]);
});

test('a page that is closed at once leaves neither a guest’s downloads behind nor those of a deleted profile', async () => {
  const { device, setProfile, startDownload } = setUp();
  await startDownload(testRequest('a'));
  device.finish(device.task('a'));
  setProfile('guest');
  await startDownload(testRequest('b'));
  device.finish(device.task('b', 'guest'));
  const closed = setUp(device, () => new Promise(() => {}));
  closed.removeAllOf('ann');
  closed.adoptGuestDownloads('bob');

  const next = setUp(device);
  next.setProfile('bob');
  await vi.waitFor(() => expect(next.store.getState().downloads.map(({ key }) => key)).toEqual(['b::']));
  await vi.waitFor(() => expect(device.records.left()).toEqual([]));
  expect([device.states('ann'), device.states('guest'), device.disk.size]).toEqual([[], [], 1]);
});

test('a retry takes a fresh address for the profile that it began with, and obeys "Wi-Fi only"', async () => {
  const { device, network, queryStreams, setProfile, retryDownload } = await setUpFailed();
  network.isWifi = false;
  expect([await retryDownload('a::'), device.states()]).toEqual(['wifi-only', ['HTTP 403']]);

  network.isWifi = true;
  const retried = retryDownload('a::');
  setProfile('bob');
  expect([await retried, device.states()]).toEqual(['started', ['queued']]);
  expect(queryStreams).toHaveBeenCalledExactlyOnceWith('series', 'a:0:2');
  const path = expect.stringMatching(/\.mkv$/);
  const headers = { a: 'b', 'User-Agent': expect.any(String) };
  expect(device.task('a').options).toMatchObject({ url: FRESH.url, headers, allowMetered: false, path });
});

test('a retry that gives up says why, and does not bring back what was deleted meanwhile', async () => {
  const { device, queryStreams, retryDownload, removeDownloads } = await setUpFailed();
  queryStreams.mockRejectedValueOnce(new Error('offline'));
  expect([await retryDownload('a::'), device.states()]).toEqual(['unavailable', ['Source unavailable']]);
  device.testControls.free = 1;
  expect([await retryDownload('a::'), device.states()]).toEqual(['no-space', ['No space']]);
  device.testControls.free = 0;
  queryStreams.mockImplementationOnce(() => removeDownloads(['a::']).then(() => [FRESH]));
  expect([await retryDownload('a::'), device.states()]).toEqual(['unavailable', []]);
});

const HASH = 'ab'.repeat(20);
const STREAMS: AddonStream[] = [
  { name: 'Torrent', infoHash: HASH, fileIdx: 1 },
  { name: 'Cached', infoHash: HASH, fileIdx: 2, url: 'HTTPS://host.test/2' },
  { title: 'Plain', url: 'https://host.test/plain' },
  { url: 'https://host.test/nameless' },
  { name: 'Addon 1080p', title: 'One.mkv\n👤 7', url: 'https://host.test/one' },
  { name: 'Addon 1080p', title: 'Two.mkv\n👤 9', url: 'https://host.test/two' },
  { name: 'Signed', title: 'One.mkv', url: `https://host.test/signed?hash=${HASH}` },
];

test.each<[Partial<DownloadRecord>, string | undefined]>([
  [{ infoHash: HASH.toUpperCase(), fileIdx: 2 }, 'HTTPS://host.test/2'],
  [{ infoHash: HASH, fileIdx: 1, streamName: 'Plain' }, undefined],
  [{ streamName: 'Plain' }, 'https://host.test/plain'],
  [{ streamName: 'Addon 1080p', fileLine: 'Two.mkv' }, 'https://host.test/two'],
  [{ streamName: 'Addon 1080p', fileLine: 'Three.mkv' }, 'https://host.test/one'],
  [{ streamName: 'Signed', fileLine: 'One.mkv', infoHash: 'cd'.repeat(20) }, `https://host.test/signed?hash=${HASH}`],
  [{}, undefined],
])('the source of %j is found again at %s', (record, url) => {
  expect(findRetrySource(record as DownloadRecord, STREAMS)?.url).toBe(url);
});
