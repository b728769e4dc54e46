import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, open as openFile, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { createServer, type IncomingMessage, type OutgoingHttpHeaders, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { gzipSync } from 'node:zlib';
import { afterAll, expect, test, vi } from 'vitest';
import { startCompanion } from '../../tests/hosts/ownCompanion';
import { freeSpace } from '../freeSpace';
import { createDownloads } from './downloads';
import { pathInDownloads, watchDisk } from './folder';
import { openTransfers, type Transfers } from './transfers';
import type { TransferReport, TransferRequest } from './wire';

// Shortens the waits between retries.
vi.mock('node:timers/promises', async (importOriginal) => {
  const { setTimeout } = await importOriginal<typeof import('node:timers/promises')>();
  return { setTimeout: (_ms: number, value: unknown, options: object) => setTimeout(20, value, options) };
});

const home = await mkdtemp(join(tmpdir(), 'kinzo-downloads-'));
const downloads = join(home, 'downloads');
const ends: (() => unknown)[] = [() => rm(home, { recursive: true, force: true })];
afterAll(async () => {
  for (const end of ends.reverse()) await end();
});

type Handler = (request: IncomingMessage, response: ServerResponse, count: number) => void;

async function startHost(respond: Handler): Promise<{ url: string; ranges: (string | undefined)[] }> {
  const ranges: (string | undefined)[] = [];
  const server = createServer((request, response) => {
    ranges.push(request.headers.range);
    respond(request, response, ranges.length);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  ends.push(() => server.close().closeAllConnections());
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/film.mp4`, ranges };
}

/** Sends the file, or the rest of it that a range request asks for. */
function send(request: IncomingMessage, response: ServerResponse, file: Buffer, etag: string): void {
  const from = Number(/^bytes=(\d+)-/.exec(request.headers.range ?? '')?.[1] ?? 0);
  const headers = { etag, 'content-length': file.length - from };
  const range = { 'content-range': `bytes ${from}-${file.length - 1}/${file.length}` };
  response.writeHead(from ? 206 : 200, from ? { ...headers, ...range } : headers).end(file.subarray(from));
}

function makeRequest(id: string, url: string): TransferRequest {
  return { id, ticket: id, url, headers: {}, path: `/downloads/${id}.mp4`, notes: { title: id } };
}

const UNREACHABLE_URL = 'http://127.0.0.1:1/';

let folders = 0;
const open = async (records = join(home, `records${folders++}`)) => {
  const transfers = await openTransfers(records, downloads, watchDisk(downloads, home));
  ends.push(() => transfers.close());
  return { transfers, records };
};

const reportOf = (transfers: Transfers, id: string) => transfers.reports().find((report) => report.id === id);

async function waitFor(transfers: Transfers, id: string, state: string): Promise<TransferReport> {
  await expect.poll(() => reportOf(transfers, id)?.state).toBe(state);
  return reportOf(transfers, id)!;
}

const older = Buffer.alloc(300_000, 'older ');
const newer = Buffer.alloc(250_000, 'newer ');
const other = Buffer.alloc(300_000, 'other ');

test.each<[string, Handler, Buffer, string[]]>([
  ['resumes', (request, response) => send(request, response, older, '"1"'), older, []],
  [
    'survives the login page of a captive portal',
    (request, response, count) =>
      count === 2 ? response.end('<html>Welcome to our Wi-Fi') : send(request, response, older, '"1"'),
    older,
    ['bytes=100000-'],
  ],
  ["starts over if the host doesn't support ranges", (_request, response) => response.end(newer), newer, []],
  [
    'starts over if the file has changed, though the host sends the range',
    (request, response) => send(request, response, newer, '"2"'),
    newer,
    ['none'],
  ],
  [
    'starts over if the file was replaced by one of the same length',
    (request, response) => send(request, response, other, '"2"'),
    other,
    ['bytes=34464-', 'none'],
  ],
])('a download that broke off %s', async (name, second, expected, further) => {
  let breakOff = () => {};
  const { url, ranges } = await startHost((request, response, count) => {
    if (count > 1) return second(request, response, count);
    response.writeHead(200, { etag: '"1"', 'content-length': older.length });
    response.write(older.subarray(0, 100_000));
    breakOff = () => response.destroy();
  });
  const { transfers } = await open();
  const id = name.replaceAll(/\W/g, '');
  await transfers.request(makeRequest(id, url));
  await expect.poll(() => reportOf(transfers, id)?.received).toBe(100_000);
  breakOff();
  expect(await waitFor(transfers, id, 'DONE')).toMatchObject({ received: expected.length, total: expected.length });
  expect(expected.equals(await readFile(join(downloads, `${id}.mp4`)))).toBe(true);
  expect(ranges.map((range) => range ?? 'none')).toEqual(['none', 'bytes=100000-', ...further]);
});

test.each([416, 200])(
  'a download keeps what it has if its link or a new one leads to a clip, with status %i, but a small source replaces it',
  async (status) => {
    const clip = Buffer.alloc(200_000, 'clip ');
    let breakOff = () => {};
    const { url } = await startHost((_request, response, count) => {
      if (count === 1) {
        response.writeHead(200, { etag: '"1"', 'content-length': 300 * 1024 ** 2 }).write(older);
        breakOff = () => response.destroy();
      } else if (status === 416) response.writeHead(416, { 'content-range': `bytes */${clip.length}` }).end();
      else response.writeHead(200, { 'content-length': clip.length }).end(clip);
    });
    const { transfers } = await open();
    const id = `clip${status}`;
    await transfers.request(makeRequest(id, url));
    await expect.poll(() => reportOf(transfers, id)?.received).toBe(older.length);
    breakOff();
    const expectKept = async () => {
      const { received, failure } = await waitFor(transfers, id, 'FAILED');
      expect([received, failure?.text]).toEqual([older.length, expect.stringContaining('not ready yet')]);
    };
    await expectKept();
    await transfers.request(makeRequest(id, `${url}?token=2`));
    await expectKept();
    const small = await startHost((_request, response) => response.end(newer));
    await transfers.request({ ...makeRequest(id, small.url), declaredBytes: newer.length });
    expect((await waitFor(transfers, id, 'DONE')).received).toBe(newer.length);
  },
);

test.each([
  ['states its length', { 'content-length': older.length }],
  ['states no length', { connection: 'close' }],
])(
  'a film is complete though its host changes the etag with every response, breaks each one off and %s',
  async (name, length) => {
    const { url } = await startHost((request, response, count) => {
      // `if-range` never matches, since the etag changes with every response. So the whole file is sent.
      const range = request.headers['if-range'] ? undefined : request.headers.range;
      const from = Number(/^bytes=(\d+)-/.exec(range ?? '')?.[1] ?? 0);
      const ofPart = { 'content-range': `bytes ${from}-${older.length - 1}/${older.length}` };
      response.useChunkedEncodingByDefault = false;
      response.writeHead(range ? 206 : 200, { etag: `"${count}"`, ...(range ? ofPart : length) });
      response.write(older.subarray(from, from + 150_000), () => response.socket?.end());
    });
    const { transfers } = await open();
    const id = name.replaceAll(' ', '');
    await transfers.request(makeRequest(id, url));
    await waitFor(transfers, id, 'DONE');
    expect(older.equals(await readFile(join(downloads, `${id}.mp4`)))).toBe(true);
  },
);

test('a download may break off more often than it is retried, if each try gets further', async () => {
  const film = Buffer.concat(Array(10).fill(older));
  const { url } = await startHost((request, response) => {
    const from = Number(/^bytes=(\d+)-/.exec(request.headers.range ?? '')?.[1] ?? 0);
    const range = from > 0 && { 'content-range': `bytes ${from}-${film.length - 1}/${film.length}` };
    response.writeHead(from > 0 ? 206 : 200, { etag: '"1"', 'content-length': film.length - from, ...range });
    response.write(film.subarray(from, from + older.length), () => response.socket?.end());
  });
  const { transfers } = await open();
  await transfers.request(makeRequest('often', url));
  await waitFor(transfers, 'often', 'DONE');
  expect(film.equals(await readFile(join(downloads, 'often.mp4')))).toBe(true);
});

const sendBeginning: Handler = (_request, response) => {
  response.writeHead(200, { 'content-length': older.length });
  response.write(older.subarray(0, 1000), () => response.socket?.end());
};
const failToSend: Handler = (_request, response) => response.writeHead(502).end();

test.each<[string, Handler, boolean, string]>([
  ['continues when its host is back after some minutes', failToSend, false, 'DONE'],
  ['fails sooner if a page is open', failToSend, true, 'FAILED'],
  ['fails sooner if the host sends the same bytes each time', sendBeginning, false, 'FAILED'],
])('a download that broke off %s', async (name, respond, isWatched, state) => {
  const { url } = await startHost((request, response, count) => {
    if (count === 1) sendBeginning(request, response, count);
    else if (count < 25) respond(request, response, count);
    else send(request, response, older, '"1"');
  });
  const { transfers } = await open();
  if (isWatched) transfers.onChange(() => {});
  const id = name.replaceAll(' ', '');
  await transfers.request(makeRequest(id, url));
  await waitFor(transfers, id, state);
});

test('a film without etag, date and length is never mixed from two versions', async () => {
  const { url } = await startHost((request, response, count) => {
    const file = count === 1 ? older : other;
    const from = Number(/^bytes=(\d+)-/.exec(request.headers.range ?? '')?.[1] ?? 0);
    const range = { 'content-range': `bytes ${from}-${file.length - 1}/${file.length}` };
    response.useChunkedEncodingByDefault = false;
    response.writeHead(from ? 206 : 200, from ? range : {});
    if (count === 1) response.write(file.subarray(0, 100_000), () => response.destroy());
    else response.end(file.subarray(from));
  });
  const { transfers } = await open();
  await transfers.request(makeRequest('nameless', url));
  await waitFor(transfers, 'nameless', 'DONE');
  expect(other.equals(await readFile(join(downloads, 'nameless.mp4')))).toBe(true);
});

test.each<[string, OutgoingHttpHeaders, number, total?: string, refusals?: number]>([
  ['closes the connection halfway and states no length', { connection: 'close' }, 100_000],
  ['states no length and refuses every further request', { connection: 'close' }, older.length, undefined, 99],
  ['states a wrong length', { 'content-length': older.length + 9 }, older.length],
  [
    'sends the date only once and no total size',
    { 'last-modified': 'Tue, 01 Dec 2026 10:00:00 GMT', 'content-length': older.length },
    100_000,
    '*',
  ],
  ['compresses it unasked', { 'content-encoding': 'gzip' }, 0],
])('a film whose busy host %s is complete', async (name, headers, sent, total = `${older.length}`, refusals = 1) => {
  let breakOff = () => {};
  const { url } = await startHost((request, response, count) => {
    const from = Number(/^bytes=(\d+)-/.exec(request.headers.range ?? '')?.[1] ?? 0);
    if (count > 1 && count <= 1 + refusals) response.writeHead(503).end();
    else if (from >= older.length) response.writeHead(416, { 'content-range': `bytes */${older.length}` }).end();
    else if (from > 0) {
      response
        .writeHead(206, { 'content-range': `bytes ${from}-${older.length - 1}/${total}` })
        .end(older.subarray(from));
    } else if (sent === 0) response.writeHead(200, headers).end(gzipSync(older));
    else {
      response.useChunkedEncodingByDefault = false;
      response.writeHead(200, headers).write(older.subarray(0, sent));
      breakOff = () => response.destroy();
    }
  });
  const { transfers } = await open();
  const id = name.replaceAll(/\W/g, '');
  await transfers.request(makeRequest(id, url));
  if (sent > 0) await expect.poll(() => reportOf(transfers, id)?.received).toBe(sent);
  breakOff();
  await waitFor(transfers, id, 'DONE');
  expect(older.equals(await readFile(join(downloads, `${id}.mp4`)))).toBe(true);
});

test('a paused download stays paused after a restart and can be resumed, and a stopped one leaves no file', async () => {
  const { url, ranges } = await startHost((request, response, count) => {
    if (count === 2) return send(request, response, older, '"1"');
    response.writeHead(200, { etag: '"1"', 'content-length': older.length });
    response.write(older.subarray(0, 100_000));
  });
  const first = await open();
  await first.transfers.request(makeRequest('paused', url));
  await expect.poll(() => reportOf(first.transfers, 'paused')?.received).toBe(100_000);
  await first.transfers.command({ id: 'paused', ticket: 'paused', command: 'pause' });
  await first.transfers.close();

  const { transfers } = await open(first.records);
  expect(reportOf(transfers, 'paused')).toMatchObject({
    state: 'PAUSED',
    received: 100_000,
    notes: { title: 'paused' },
  });
  await transfers.command({ id: 'paused', ticket: 'paused', command: 'resume' });
  await waitFor(transfers, 'paused', 'DONE');
  expect(ranges).toEqual([undefined, 'bytes=100000-']);
  expect(older.equals(await readFile(join(downloads, 'paused.mp4')))).toBe(true);

  await transfers.request(makeRequest('stopped', url));
  await expect.poll(() => reportOf(transfers, 'stopped')?.received).toBe(100_000);
  await transfers.command({ id: 'stopped', ticket: 'of an older request', command: 'stop' });
  expect(reportOf(transfers, 'stopped')?.state).toBe('RUNNING');
  await transfers.command({ id: 'stopped', ticket: 'stopped', command: 'stop' });
  expect(reportOf(transfers, 'stopped')).toBeUndefined();
  expect((await readdir(downloads)).filter((name) => name.startsWith('stopped'))).toEqual([]);
});

test('without an open page, queued downloads start one by one, also after a restart, but paused ones do not', async () => {
  const asked: string[] = [];
  let isRestarted = false;
  let outages = 10;
  const { url } = await startHost(({ url: path = '' }, response) => {
    if (path === '/third' && outages-- > 0) return response.writeHead(502).end();
    asked.push(path.slice(1));
    if (isRestarted && path !== '/endless') response.end(newer);
    else response.write(newer);
  });
  const order = ({ transfers }: { transfers: Transfers }, id: string, options: Partial<TransferRequest> = {}) =>
    transfers.request({ ...makeRequest(id, new URL(id, url).href), ...options });
  // Requests of the same millisecond have no order after a restart.
  let now = Date.now();
  const clock = vi.spyOn(Date, 'now').mockImplementation(() => now++);
  const first = await open();
  await order(first, 'paused', { isHeld: true });
  for (const command of ['resume', 'pause'] as const) {
    await first.transfers.command({ id: 'paused', ticket: 'paused', command });
  }
  for (const id of ['endless', 'first']) await order(first, id);
  await order(first, 'second', { isHeld: true });
  await order(first, 'unreachable', { isHeld: true, url: UNREACHABLE_URL });
  for (const id of ['third', 'fourth']) await order(first, id, { isHeld: true });
  clock.mockRestore();
  await expect.poll(() => asked).toEqual(expect.arrayContaining(['endless', 'first']));
  await first.transfers.close();

  isRestarted = true;
  asked.length = 0;
  const second = await open(first.records);
  await waitFor(second.transfers, 'fourth', 'DONE');
  expect(asked.filter((id) => id !== 'endless')).toEqual(['first', 'second', 'third', 'fourth']);
  expect(reportOf(second.transfers, 'paused')?.state).toBe('PAUSED');

  const expectNoStart = async (last: string, state: string) => {
    await waitFor(second.transfers, last, state);
    // Runs after the queue.
    await second.transfers.command({ id: last, ticket: '', command: 'stop' });
    expect(reportOf(second.transfers, 'fifth')?.state).toBe('PAUSED');
  };
  await order(second, 'fifth', { isHeld: true });
  const loginPage = await startHost((_request, response) => response.end('<p>Sign in'));
  for (const [id, address] of Object.entries({ offline: UNREACHABLE_URL, captive: loginPage.url })) {
    await order(second, id, { url: address, networkCheck: UNREACHABLE_URL });
    await expectNoStart(id, 'FAILED');
  }
  // An open page starts the next one itself.
  second.transfers.onChange(() => {});
  await order(second, 'last');
  await expectNoStart('last', 'DONE');
});

test.each([
  ['resumes if a new URL has the same etag', '"1"', '?token=2', 'bytes=299000-'],
  ['compares its last bytes if a new URL has no etag', '', '?token=2', 'bytes=233464-'],
])('a film that is cancelled just before its end and downloaded again %s', async (name, etag, query, range) => {
  const { url, ranges } = await startHost((request, response, count) => {
    if (count > 1) return send(request, response, older, etag);
    // The host then stops sending without closing the connection.
    response.writeHead(200, { etag, 'content-length': older.length }).write(older.subarray(0, 299_000));
  });
  const { transfers, records } = await open();
  const id = name.replaceAll(/\W/g, '');
  await transfers.request(makeRequest(id, url));
  await expect.poll(() => reportOf(transfers, id)?.received).toBe(299_000);
  await transfers.command({ id, ticket: id, command: 'forget' });
  expect(transfers.reports()).toEqual([]);
  await transfers.close();

  const { transfers: later } = await open(records);
  await later.request({ ...makeRequest(id, `${url}${query}`), ticket: 'again' });
  await waitFor(later, id, 'DONE');
  expect(ranges).toEqual([undefined, range]);
  expect(older.equals(await readFile(join(downloads, `${id}.mp4`)))).toBe(true);
});

test.each<[string, Handler | string, object]>([
  ['expired', (_request, response) => response.writeHead(403).end(), { text: 'HTTP 403', code: 403 }],
  [
    'larger than the disk',
    (_request, response) => response.writeHead(200, { 'content-length': 1e15 }).write('x'),
    { text: 'No space left', code: 1006 },
  ],
  ['unreachable', UNREACHABLE_URL, { text: 'Connection refused' }],
  [
    'a web page',
    (_request, response) => response.end('\ufeff\n<!DOCTYPE html><p>Sign in'),
    { text: 'The host sent no film' },
  ],
  [
    'an HLS playlist',
    (_request, response) => response.end('#EXTM3U\n#EXTINF:10,\n0.ts'),
    { text: 'The host sent no film' },
  ],
  ['empty', (_request, response) => response.end(), { text: 'The host sent no film' }],
])('a source that is %s fails and leaves no file', async (name, host, failure) => {
  const url = typeof host === 'string' ? host : (await startHost(host)).url;
  const { transfers } = await open();
  const id = name.replaceAll(' ', '');
  await transfers.request({ ...makeRequest(id, url), networkCheck: UNREACHABLE_URL });
  expect((await waitFor(transfers, id, 'FAILED')).failure).toEqual(failure);
  expect((await readdir(downloads)).filter((file) => file.startsWith(id))).toEqual([]);
});

test('of two downloads that only fit one by one, the second fails at once', async () => {
  const length = Math.floor((await freeSpace(home)) * 0.6);
  const { url } = await startHost((_request, response) =>
    response.writeHead(200, { 'content-length': length }).write(newer),
  );
  const { transfers } = await open();
  await transfers.request(makeRequest('fits', url));
  await waitFor(transfers, 'fits', 'RUNNING');
  await transfers.request(makeRequest('surplus', url));
  expect((await waitFor(transfers, 'surplus', 'FAILED')).failure?.code).toBe(1006);
  expect(reportOf(transfers, 'fits')?.state).toBe('RUNNING');
});

test.skipIf(!existsSync('/dev/shm')).each([
  ['the same disk', tmpdir(), 200_000],
  ['another disk', '/dev/shm', 0],
])(
  "a running download on %s reserves its space there, which the torrents' cache leaves free",
  async (_, disk, bytes) => {
    const { url } = await startHost((_request, response) =>
      response.writeHead(200, { 'content-length': older.length }).write(older.subarray(0, 100_000)),
    );
    const [own, folder] = [await mkdtemp(join(home, 'own-')), await mkdtemp(join(disk, 'kinzo-'))];
    ends.push(() => rm(folder, { recursive: true }));
    const kinzo = createDownloads(own, folder);
    ends.push(() => kinzo.stop());
    const ask = async (path: string, body: object) =>
      (await kinzo.control.request(path, { method: 'POST', body: JSON.stringify(body) })).json();
    await ask('/order', makeRequest('running', url));
    await expect.poll(async () => (await ask('/list', {}))[0]?.received).toBe(100_000);
    expect(await kinzo.reservedBytes()).toBe(bytes);
  },
);

test.each([
  ['a partly downloaded film', 'a dead network', 100_000, () => UNREACHABLE_URL],
  ['a link', 'a login page', 0, async () => (await startHost((_request, response) => response.end('<p>Sign in'))).url],
])('%s waits while there is %s', async (name, _, begun, startCheck) => {
  let breakOff = () => {};
  const { url } = await startHost((request, response, count) => {
    if (count > 1 || begun === 0) return request.socket.destroy();
    response.writeHead(200, { etag: '"1"', 'content-length': older.length }).write(older.subarray(0, begun));
    breakOff = () => response.destroy();
  });
  const { transfers } = await open();
  const id = name.replaceAll(' ', '');
  await transfers.request({ ...makeRequest(id, url), networkCheck: await startCheck() });
  await expect.poll(() => reportOf(transfers, id)?.received).toBe(begun);
  breakOff();
  await expect.poll(() => reportOf(transfers, id)).toMatchObject({ isOffline: true, received: begun });
});

test('a file that can be neither written nor removed fails only its own download', async () => {
  const { url } = await startHost((_request, response) => response.end(newer));
  const { transfers } = await open();
  await mkdir(join(downloads, 'refused.mp4.part'), { recursive: true });
  await transfers.request(makeRequest('refused', url));
  expect((await waitFor(transfers, 'refused', 'FAILED')).failure?.text).toBe('Could not write the file: EISDIR');
  await transfers.command({ id: 'refused', ticket: 'refused', command: 'forget' });
  expect(transfers.reports()).toEqual([]);
});

test('a download is not written to the parent disk when its own is removed', async () => {
  const { url } = await startHost((_request, response) => response.end(newer));
  const { transfers } = await open();
  const request = makeRequest('out', url);
  await transfers.request({ ...request, path: '/downloads/disk/out.mp4', isHeld: true });
  await rm(join(downloads, 'disk'), { recursive: true });
  await transfers.command({ id: 'out', ticket: 'out', command: 'resume' });
  expect((await waitFor(transfers, 'out', 'FAILED')).failure?.code).toBe(1007);
  expect(await readdir(downloads)).not.toContain('disk');
});

test('bytes that a disk lost after writing them are downloaded again', async () => {
  const { url } = await startHost((request, response, count) => {
    if (count > 1) return send(request, response, older, '"1"');
    response.writeHead(200, { etag: '"1"', 'content-length': older.length }).write(older.subarray(0, 100_000));
    breakOff = () => response.destroy();
  });
  let breakOff = () => {};
  const { transfers } = await open();
  await transfers.request(makeRequest('lost', url));
  await expect.poll(() => reportOf(transfers, 'lost')?.received).toBe(100_000);
  const file = await openFile(home);
  const sync = vi.spyOn(Object.getPrototypeOf(file), 'datasync');
  await file.close();
  sync.mockRejectedValueOnce(Object.assign(new Error(), { code: 'EIO' }));
  breakOff();
  expect((await waitFor(transfers, 'lost', 'FAILED')).failure?.code).toBe(1007);
  sync.mockRestore();
  await writeFile(join(downloads, 'lost.mp4.part'), Buffer.alloc(100_000));
  await transfers.request({ ...makeRequest('lost', url), ticket: 'again' });
  await waitFor(transfers, 'lost', 'DONE');
  expect(older.equals(await readFile(join(downloads, 'lost.mp4')))).toBe(true);
});

test.skipIf(!existsSync('/dev/shm')).each(['while Kinzo runs', 'before it starts'])(
  'an empty folder in place of a disk removed %s is not used, unless Kinzo restarts after a refusal',
  async (when) => {
    const { url } = await startHost((_request, response) => response.end(newer));
    const [own, disk] = [await mkdtemp(join(home, 'own-')), await mkdtemp('/dev/shm/kinzo-')];
    ends.push(() => rm(disk, { recursive: true }));
    const folder = join(own, 'disk');
    await symlink(disk, folder);
    await writeFile(join(disk, 'film.mp4'), newer);
    let kinzo = createDownloads(own, folder);
    ends.push(() => kinzo.stop());
    const ask = async (path: string, body: object) =>
      (await kinzo.control.request(path, { method: 'POST', body: JSON.stringify(body) })).json();
    const file = { path: '/downloads/film.mp4' };
    await ask('/files/exists', file);

    if (when === 'before it starts') await kinzo.stop();
    await rm(folder);
    await mkdir(folder);
    if (when === 'before it starts') kinzo = createDownloads(own, folder);
    const refusal = { message: 'The file operation failed: ENODEV' };
    expect([await ask('/files/delete', file), await ask('/files/exists', file)]).toEqual([refusal, refusal]);
    await ask('/order', { ...makeRequest('retried', url), path: '/downloads/films/retried.mp4' });
    await expect
      .poll(async () => (await ask('/list', {}))[0])
      .toMatchObject({ state: 'FAILED', failure: { code: 1007 } });
    expect(await readdir(folder)).toEqual([]);

    await rm(folder, { recursive: true });
    await symlink(disk, folder);
    expect([await ask('/files/delete', file), await ask('/files/exists', file)]).toEqual([null, false]);

    await rm(folder);
    const startAnew = async () => {
      await kinzo.stop();
      kinzo = createDownloads(own, folder);
    };
    await startAnew();
    expect([await ask('/files/exists', file), await ask('/files/delete', file)]).toEqual([refusal, refusal]);
    await startAnew();
    expect(await ask('/files/delete', file)).toBe(null);
  },
);

test('paths never leave the downloads folder', async () => {
  await mkdir(downloads, { recursive: true });
  await symlink(home, join(downloads, 'link'));
  await symlink(join(home, 'nothing'), join(downloads, 'dangling'));
  expect(await pathInDownloads(downloads, 'file:///downloads/new/film.mp4')).toBe(join(downloads, 'new', 'film.mp4'));
  // The downloads folder can be a root directory, like "D:\\" on Windows.
  expect(await pathInDownloads('/', '/downloads/film.mp4')).toBe('/film.mp4');
  const within = ['..', '../x', 'a\\..\\x', 'link/x', 'dangling', 'dangling/x'].map((name) => `/downloads/${name}`);
  for (const name of ['/etc/passwd', '/downloads', ...within]) {
    await expect(pathInDownloads(downloads, name), name).rejects.toThrow('No such place');
  }
});

test('a download does not follow a symbolic link in place of its partial file', async () => {
  await mkdir(downloads, { recursive: true });
  await symlink(join(home, 'elsewhere'), join(downloads, 'linked.mp4.part'));
  const { transfers } = await open();
  await transfers.request(makeRequest('linked', (await startHost((_request, response) => response.end(newer))).url));
  await waitFor(transfers, 'linked', 'FAILED');
  expect(await readdir(home)).not.toContain('elsewhere');
});

test('only one Kinzo at a time manages the downloads, and the next takes over when it ends', async () => {
  const [first, second] = [1, 2].map(() => createDownloads(home, downloads));
  const status = async () => (await second!.control.request('/list', { method: 'POST' })).status;
  await first!.control.request('/list', { method: 'POST' });
  expect(await status()).toBe(409);
  await first!.stop();
  await expect.poll(status).toBe(200);
  await second!.stop();
});

const LARGE = 200 * 1024 * 1024;

/** A block of a large file without repetitions, generated on demand to save memory. */
function blockOf(index: number): Buffer {
  const block = Buffer.alloc(65_536);
  for (let at = 0; at < block.length; at += 4) block.writeUInt32LE((index * 2654435761 + at) >>> 0, at);
  return block;
}

function* blocks(from: number, end: number): Generator<Buffer> {
  for (let at = from; at < end; ) {
    const block = blockOf(Math.floor(at / 65_536)).subarray(at % 65_536);
    at += block.length;
    yield block;
  }
}

test('if no record can be written, the page gets that error, and not that of a second Kinzo', async () => {
  const folder = await mkdtemp(join(home, 'refusing-'));
  // A file at the folder's path makes `mkdir` fail.
  await writeFile(join(folder, 'transfers'), '');
  const { control, stop } = createDownloads(folder, downloads);
  ends.push(stop);
  const response = await control.request('/order', {
    method: 'POST',
    body: JSON.stringify(makeRequest('a', UNREACHABLE_URL)),
  });
  expect(await response.json()).toEqual({ text: 'Could not write the file', code: 1001 });
});

test('a download of 200 MB survives the killing of the companion halfway, byte for byte', async () => {
  const whole = createHash('sha256');
  for (const block of blocks(0, LARGE)) whole.update(block);
  const { url, ranges } = await startHost((request, response, count) => {
    const from = Number(/^bytes=(\d+)-/.exec(request.headers.range ?? '')?.[1] ?? 0);
    response.writeHead(from ? 206 : 200, {
      'last-modified': 'Tue, 01 Dec 2026 10:00:00 GMT',
      'content-length': LARGE - from,
      ...(from && { 'content-range': `bytes ${from}-${LARGE - 1}/${LARGE}` }),
    });
    // The first response stops halfway without ending.
    const isFirst = count === 1;
    Readable.from(blocks(from, isFirst ? LARGE / 2 : LARGE)).pipe(response, { end: !isFirst });
  });
  const own = join(home, 'killed');
  const first = await startDownloads(own);
  await first.ask('order', makeRequest('large', url));
  await expect.poll(async () => (await first.ask('list'))[0].received).toBe(LARGE / 2);
  await expect.poll(() => savedBytes(own)).toBe(LARGE / 2);
  first.child.kill('SIGKILL');

  const second = await startDownloads(own);
  await expect.poll(async () => (await second.ask('list'))[0].state).toBe('DONE');
  second.child.kill();
  expect(ranges).toEqual([undefined, `bytes=${LARGE / 2}-`]);
  const file = createHash('sha256').update(await readFile(join(own, 'downloads', 'large.mp4')));
  expect(file.digest('hex')).toBe(whole.digest('hex'));
});

test('a failed download that is deleted leaves nothing and does not come back, though no record can be written', async () => {
  const { url, ranges } = await startHost((_request, response, count) => {
    if (count > 1) return response.writeHead(403).end();
    response.writeHead(200, { etag: '"1"', 'content-length': older.length }).write(older.subarray(0, 100_000));
    breakOff = () => response.destroy();
  });
  let breakOff = () => {};
  const own = join(home, 'full');
  const first = await startDownloads(own);
  await first.ask('order', makeRequest('unwanted', url));
  await expect.poll(() => savedBytes(own).catch(() => 0)).toBe(100_000);
  const records = join(own, 'transfers');
  const [name] = await readdir(records);
  // Makes writing the record fail, as on a full disk.
  await mkdir(join(records, `${name}.new`));
  breakOff();
  await expect.poll(async () => (await first.ask('list'))[0].state).toBe('FAILED');
  await first.ask('command', { id: 'unwanted', ticket: 'unwanted', command: 'forget' });
  const file = { path: 'file:///downloads/unwanted.mp4' };
  expect(await first.ask('files/isLeft', file)).toBe(true);
  await first.ask('files/delete', file);
  expect(await first.ask('files/isLeft', file)).toBe(false);
  expect([await readdir(records), await readdir(join(own, 'downloads'))]).toEqual([[`${name}.new`], []]);
  first.child.kill('SIGKILL');

  const second = await startDownloads(own);
  expect(await second.ask('list')).toEqual([]);
  second.child.kill();
  expect(ranges).toHaveLength(2);
});

async function savedBytes(own: string): Promise<number> {
  const [name] = (await readdir(join(own, 'transfers'))).filter((file) => file.endsWith('.json'));
  return JSON.parse(await readFile(join(own, 'transfers', name!), 'utf8')).received;
}

async function startDownloads(own: string) {
  const { child, request } = await startCompanion({ KINZO_HOME: own, KINZO_DIST: '.', KINZO_PORT: '0' });
  ends.push(() => child.kill('SIGKILL'));
  return { child, ask: async (path: string, body?: object) => (await request(`downloads/${path}`, body)).json() };
}
