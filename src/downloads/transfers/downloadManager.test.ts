import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { DownloadState, DownloadTask } from '#/platform/transfers/downloads';
import { createTestDevice, testRequest } from '../../../tests/support/testDownloads';
import { INTERRUPTED, PLACEHOLDER_MESSAGE, STALLED, START_TIMED_OUT } from '../downloadErrors';
import type { DownloadManager } from './downloadManager';
import { fileUri, MIN_FREE_BYTES } from './transferRules';

const MIB = 1024 ** 2;
let device: ReturnType<typeof createTestDevice>;
let manager: DownloadManager;
beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  device = createTestDevice();
  manager = device.runApp();
});
afterEach(() => void vi.useRealTimers());

const start = (...request: Parameters<typeof testRequest>) => manager.startDownload(testRequest(...request));
const startAll = (...ids: string[]) => Promise.all(ids.map((id) => start(id)));
const pass = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1000);

test('a title is saved once, also when two starts overlap, and its address is not stored', async () => {
  const results = await Promise.all([start('a'), start('a'), start('a', { sourceId: 'two' })]);
  expect(results).toEqual(['started', 'already-this-source', 'exists-other-source']);
  device.finish(device.task('a'));
  expect(await start('a', { sourceId: undefined })).toBe('already-this-source');
  expect(device.storage.getItem('downloads_ann')).not.toContain('secret');
});

test.each([
  [MIN_FREE_BYTES - 1, 'no-space', []],
  [MIN_FREE_BYTES, 'started', ['queued']],
])('with %i bytes free a start answers %s', async (free, result, states) => {
  device.testControls.free = free;
  expect([await start('a'), device.states()]).toEqual([result, states]);
});

test.each<[string, () => unknown]>([
  ['completes', () => device.finish(device.task('a'))],
  ['fails', () => device.task('a').report.error('HTTP 404', 404)],
  ['is paused', () => manager.pauseDownload('ann', 'a::')],
  ['is removed', () => manager.removeDownloads('ann', ['a::'])],
])('the oldest that waits starts when a transfer %s', async (_how, freeSlot) => {
  expect(await startAll('a', 'b', 'c', 'd')).toEqual(['started', 'started', 'queued', 'queued']);
  await manager.pauseDownload('ann', 'c::');
  await freeSlot();
  expect(device.states().slice(-2)).toEqual(['queued', 'waiting']);
  expect([device.task('c').state, device.task('d').state]).toEqual(['RUNNING', 'PAUSED']);
});

test('what waits does not fail with a disk that is gone, and follows the first that is tried again', async () => {
  await startAll('a', 'b', 'c', 'd');
  for (const id of ['a', 'b']) device.task(id).report.error('EROFS', 1007);
  expect(device.states()).toEqual(['EROFS', 'EROFS', 'waiting', 'waiting']);
  await start('a');
  device.finish(device.task('a'));
  expect(device.states()).toEqual(['completed', 'EROFS', 'queued', 'queued']);
});

test('on a full disk only what still fits follows, and the rest waits for room', async () => {
  await startAll('a', 'b');
  await start('large', { declaredBytes: 900 * MIB });
  await start('unknown');
  await start('small', { declaredBytes: 700 * MIB });
  device.testControls.free = 800 * MIB;
  Object.assign(device.task('b'), { received: 100 * MIB, total: 300 * MIB });
  device.task('a').report.error('ENOSPC', 1006);
  await pass(0);
  // The other one still needs 200 MiB.
  expect(device.states()).toEqual(['ENOSPC', 'queued', 'waiting', 'waiting', 'waiting']);
  device.task('b').report.error('ENOSPC', 1006);
  await pass(0);
  expect(device.states()).toEqual(['ENOSPC', 'ENOSPC', 'waiting', 'waiting', 'queued']);
  await manager.removeDownloads('ann', ['a::', 'small::']);
  expect(device.states()).toEqual(['ENOSPC', 'queued', 'queued']);
});

test('what is removed together with a running download never starts', async () => {
  await startAll('a', 'b', 'c');
  const running = device.task('a');
  await manager.removeDownloads('ann', ['a::', 'c::']);
  running.report.done('/late', 1, 1);
  expect([running.state, [...device.tasks.keys()], device.states()]).toEqual(['STOPPED', ['ann/b::'], ['queued']]);
});

test('what the disk does not let go stays listed, whole or begun, and a download without a file does not', async () => {
  await startAll('a', 'b', 'c');
  device.finish(device.task('a'));
  device.disk.add(`${device.record('c').filePath}.part`);
  device.testControls.canDelete = false;
  const keys = ['a::', 'b::', 'c::'];
  expect([await manager.removeDownloads('ann', keys), device.states()]).toEqual([false, ['completed', INTERRUPTED]]);
  device.testControls.canProbe = false;
  expect([await manager.removeDownloads('ann', keys), device.states()]).toEqual([false, ['completed']]);
  device.testControls.canDelete = true;
  expect([await manager.removeDownloads('ann', keys), device.states()]).toEqual([true, []]);
});

test('what a page was deleting when it was closed is deleted by the next one', async () => {
  await startAll('a', 'b', 'c');
  device.finish(device.task('a'));
  device.testControls.isClosed = true;
  void manager.removeDownloads('ann', ['a::', 'b::']);
  await pass(0);
  device.testControls.isClosed = false;
  await device.runApp().reconcileDownloads('ann');
  expect([device.states(), [...device.disk]]).toEqual([['downloading'], []]);
});

test('speed is smoothed, and a report that arrives after a pause does not undo it', async () => {
  await start('a');
  const { report } = device.task('a');
  const seen = [];
  for (const [seconds, bytes] of [
    [0, 1000],
    [2, 5000],
    [1, 6000],
    // The report before this one was delayed by the busy page, so both arrive almost at once.
    [0.03, 8000],
    [1, 9600],
  ] as const) {
    await pass(seconds);
    report.progress(bytes, 22_000);
    seen.push([device.record('a').speedBps, device.record('a').etaSeconds]);
  }
  expect(seen).toEqual([
    [0, undefined],
    [2000, 9],
    [1600, 10],
    [1600, 9],
    [1600, 8],
  ]);

  await manager.pauseDownload('ann', 'a::');
  report.begin(22_000);
  report.progress(7000, 22_000);
  await pass(600);
  expect(device.states()).toEqual(['paused']);
  expect(device.record('a')).not.toHaveProperty('speedBps');
  await manager.resumeDownload('ann', 'a::');
  expect([device.states(), device.task('a').state]).toEqual([['downloading'], 'RUNNING']);
});

test.each([
  [300 * MIB, 10 * MIB, PLACEHOLDER_MESSAGE],
  [300 * MIB, 15 * MIB, 'downloading'],
  [300 * MIB, 0, 'downloading'],
  [150 * MIB, 1, 'downloading'],
  [8000 * MIB, 250 * MIB, 'downloading'],
])('a source that declares %i bytes and begins with %i: %s', async (declaredBytes, announced, state) => {
  await start('a', { declaredBytes });
  device.task('a').report.begin(announced);
  expect(device.states()).toEqual([state]);
});

test('a placeholder that only shows at its end is deleted', async () => {
  await start('a', { declaredBytes: 300 * MIB });
  device.finish(device.task('a'));
  expect([device.states(), [...device.disk]]).toEqual([[PLACEHOLDER_MESSAGE], []]);
  expect(device.reports).toEqual(['download placeholder not_cached']);
});

test('a failure keeps its text and code, and is logged without its address', async () => {
  await start('a');
  device.task('a').report.error('No answer from https://host.test/a?token=secret', 503);
  expect(device.record('a')).toMatchObject({ status: 'failed', errorCode: 503 });
  expect(console.warn).toHaveBeenLastCalledWith('[downloads] transfer failed:', 'No answer from <url>', 503);
});

test('two profiles that save one title have a transfer and a file each, and share its poster', async () => {
  const poster = 'https://art.test/a.PNG?size=2';
  await Promise.all([start('a', { poster }), start('a', { poster, profileId: 'bob' })]);
  await pass(0);
  device.finish(device.task('a'));
  device.finish(device.task('a', 'bob'));
  await manager.removeDownloads('ann', ['a::']);
  const folder = 'file:///documents/kinzo-downloads';
  expect([...device.disk]).toEqual([`${folder}/art/a.png`, `${folder}/bob/a__.mp4`]);
  await manager.removeDownloads('bob', ['a::']);
  expect([...device.disk]).toEqual([]);
});

test('ids that read alike as file names get files of their own, inside the folder', async () => {
  await Promise.all([start('../é', { ext: './MKV' }), start('../ü', { ext: 'mkv' })]);
  expect([...device.tasks.values()].map(({ options }) => options.path)).toEqual([
    '/documents/kinzo-downloads/ann/______.mkv',
    '/documents/kinzo-downloads/ann/______-2.mkv',
  ]);
});

test.each<[string, () => unknown]>([
  ['online', () => manager.completeTitles('ann')],
  ['after a minute', () => pass(60)],
])('a missing poster leaves no file, and is asked for again %s, also at its second URL', async (_when, retry) => {
  device.testControls.hasPicture = () => false;
  await start('a', { poster: 'https://art.test/a.jpg' });
  await pass(0);
  expect([device.record('a').posterPath, [...device.disk]]).toEqual([undefined, []]);
  device.testControls.hasPicture = (address) => address.endsWith('?second');
  await retry();
  expect([...device.disk]).toEqual([device.record('a').posterPath]);
});

test('a series’ list of episodes is stored with its download, and renewed at each start', async () => {
  await Promise.all([start('a', { type: 'series' }), start('b')]);
  expect(device.episodeLists).toEqual(['a']);
  await device.runApp().reconcileDownloads('ann');
  expect(device.episodeLists).toEqual(['a', 'a']);
});

test('posters are told apart whatever script their titles’ ids are written in', async () => {
  const poster = 'https://art.test/a.jpg';
  await Promise.all([start('kp:Мир', { poster }), start('kp:Сон', { poster })]);
  await pass(0);
  expect(device.disk.size).toBe(2);
});

test('a transfer whose host falls silent shows no speed until it moves again', async () => {
  await start('a');
  const { report } = device.task('a');
  const pace = async (...amounts: number[]) => {
    for (const bytes of amounts) {
      await pass(1);
      report.progress(bytes, 9000);
    }
    return [device.record('a').speedBps, device.record('a').etaSeconds];
  };
  expect(await pace(1000, 2000)).toEqual([1000, 7]);
  await pass(30);
  expect(await pace()).toEqual([undefined, undefined]);
  expect(await pace(3000, 5000)).toEqual([2000, 2]);
});

test('what never begins fails after 45 s, what stops growing after 75 s', async () => {
  await startAll('a', 'b');
  const { report } = device.task('b');
  report.begin(100);
  report.progress(10, 100);
  await pass(45);
  expect(device.states()).toEqual(['queued', 'downloading']);
  report.progress(10, 100);
  await pass(30);
  expect(device.states()).toEqual([START_TIMED_OUT, 'downloading']);
  await pass(5);
  expect(device.states()).toEqual([START_TIMED_OUT, STALLED]);
  expect(device.reports).toEqual(['download stall prepare', 'download stall transfer']);
});

test('what has stalled is kept for another try, and deleted only with its download', async () => {
  await start('a');
  const { report, options } = device.task('a');
  report.begin(100);
  report.progress(99, 100);
  const begun = device.task('a');
  device.disk.add(fileUri(options.path));
  await pass(90);
  expect([device.states(), begun.state]).toEqual([[STALLED], 'PENDING']);
  await start('a', { url: 'https://host.test/a?token=fresh' });
  expect([device.task('a').options.path, [...device.disk]]).toEqual([options.path, [fileUri(options.path)]]);
  await manager.removeDownloads('ann', ['a::']);
  expect([...device.disk]).toEqual([]);
});

test('time spent offline or asleep is no stall', async () => {
  await start('a');
  device.task('a').report.begin(100);
  await pass(30);
  device.setConnected(false);
  await pass(600);
  expect(device.record('a')).toMatchObject({ status: 'downloading', waitingForConnection: true });
  device.setConnected(true);
  await pass(20);
  vi.setSystemTime(Date.now() + 3_600_000);
  await pass(30);
  expect(device.record('a')).toMatchObject({ status: 'downloading', waitingForConnection: false });
  await pass(10);
  expect(device.states()).toEqual([STALLED]);
});

test('a network that leads nowhere is waited for, though the device believes itself online', async () => {
  await start('a');
  const { report } = device.task('a');
  report.offline(true);
  await pass(600);
  expect(device.record('a')).toMatchObject({ status: 'queued', waitingForConnection: true });
  report.offline(false);
  expect(device.record('a')).toMatchObject({ status: 'queued', waitingForConnection: false });
  await pass(60);
  expect(device.states()).toEqual([START_TIMED_OUT]);
});

test.each<[DownloadState, { declaredBytes?: number; failure?: DownloadTask['failure'] }, string]>([
  ['RUNNING', {}, 'downloading'],
  ['PAUSED', {}, 'paused'],
  ['FAILED', {}, INTERRUPTED],
  ['FAILED', { failure: { text: 'HTTP 403', code: 403 } }, 'HTTP 403'],
  ['DONE', {}, 'completed'],
  ['DONE', { declaredBytes: 300 * MIB }, PLACEHOLDER_MESSAGE],
])('after a restart a task that is %s with %j reads as %s', async (state, { declaredBytes, failure }, expected) => {
  await start('a', { declaredBytes });
  Object.assign(device.task('a'), { state, failure, received: 500, total: 500 });
  if (state === 'DONE') device.disk.add(device.record('a').filePath);
  await device.runApp().reconcileDownloads('ann');
  expect(device.states()).toEqual([expected]);
});

test('a restart follows a task of the bare key, leaves other profiles alone, and what waited starts in its turn', async () => {
  await Promise.all([start('a'), start('a', { profileId: 'bob' }), start('b')]);
  await manager.reconcileDownloads('ann');
  expect(device.states()).toEqual(['queued', 'waiting']);

  const bare = Object.assign(device.task('a'), { id: 'a::', state: 'RUNNING' });
  const restarted = device.runApp();
  for (const profileId of ['bob', 'ann']) await restarted.reconcileDownloads(profileId);
  expect(device.states()).toEqual(['downloading', 'waiting']);
  device.finish(bare);
  expect([device.states(), device.states('bob')]).toEqual([['completed', 'queued'], ['downloading']]);
  expect(device.task('b').state).toBe('RUNNING');
});

test('a saved file that is gone fails its record until it is back, unless the disk could not be asked', async () => {
  await start('a');
  device.finish(device.task('a'));
  expect(await manager.getExistingDownload('ann', 'a::')).toEqual(device.record('a'));
  device.disk.clear();
  device.testControls.canProbe = false;
  expect([await manager.getExistingDownload('ann', 'a::'), device.states()]).toEqual([null, ['completed']]);
  device.testControls.canProbe = true;
  await manager.reconcileDownloads('ann');
  expect(device.states()).toEqual(['File missing']);
  const retry = () => manager.retryDownload('ann', 'a::', { wifiOnly: false, queryStreams: async () => [] });
  expect([await retry(), device.states()]).toEqual(['unavailable', ['Source unavailable']]);
  device.disk.add(device.record('a').filePath);
  await manager.reconcileDownloads('ann');
  expect(device.states()).toEqual(['completed']);

  device.disk.clear();
  await manager.getExistingDownload('ann', 'a::');
  device.disk.add(device.record('a').filePath);
  expect([await retry(), device.states()]).toEqual(['started', ['completed']]);

  device.disk.clear();
  await manager.getExistingDownload('ann', 'a::');
  await start('a');
  device.task('a').report.error('ENOENT', 1007);
  device.disk.add(device.record('a').filePath);
  await manager.reconcileDownloads('ann');
  expect(device.states()).toEqual(['completed']);
});
