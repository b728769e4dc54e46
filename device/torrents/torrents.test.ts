import { randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { Hono } from 'hono';
import { afterAll, expect, test, vi } from 'vitest';
import WebTorrent, { type Torrent } from 'webtorrent';
import { serve } from '../../server/serve';
import { freeSpace } from '../freeSpace';
import { createTorrents } from './torrents';
import type { TorrentStatus } from './wire';

const MEGABYTE = 1024 * 1024;
const home = await mkdtemp(join(tmpdir(), 'kinzo-torrents-'));
const film = randomBytes(12 * MEGABYTE);

const original = join(home, 'Film.mkv');
await writeFile(original, film);
const startSharer = (uploadLimit = 12 * MEGABYTE) =>
  new WebTorrent({ dht: false, lsd: false, utp: false, uploadLimit });
const share = (by: WebTorrent, path = original, pieceLength?: number) =>
  new Promise<Torrent>((resolve) => by.seed(path, { announce: [], pieceLength }, resolve));
const stopSharing = (by: WebTorrent) => new Promise<void>((resolve) => by.destroy(resolve));
let sharer = startSharer();
const shared = await share(sharer);

let swarm: WebTorrent[] = [];

let isLateThere = false;
// A tracker that returns the sharer as a peer for "/sharer", and later for "/late", a whole swarm for "/swarm", and no
// peers for other paths. Like opentracker, it refuses an empty `left`.
const { server: trackerServer, address: tracker } = await serve(
  new Hono().get('/:who', (context) => {
    if (context.req.query('left') === '') return context.text('d14:failure reason15:Invalid Requeste');
    const who = { sharer: [sharer], late: isLateThere ? [sharer] : [], swarm }[context.req.param('who')] ?? [];
    const peers = Buffer.from(who.flatMap(({ torrentPort }) => [127, 0, 0, 1, torrentPort >> 8, torrentPort & 255]));
    const result = Buffer.concat([Buffer.from(`d8:intervali900e5:peers${peers.length}:`), peers, Buffer.from('e')]);
    return context.body(new Uint8Array(result));
  }),
  0,
);

const neverUsed = 2 ** 22 + 1;
const leftovers = [process.pid, neverUsed, process.ppid].map((pid) => join(home, 'torrents', `${pid}`, '99'));
for (const path of leftovers) {
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, 'pieces');
}

let address = '';
let isDiskReserved = false;
const torrents = createTorrents(
  home,
  () => address,
  async () => (isDiskReserved ? freeSpace(home) : 0),
  1000,
);
const app = new Hono().route('/torrent', torrents.bytes).route('/', torrents.control);
const served = await serve(app, 0);
address = served.address;

afterAll(async () => {
  await torrents.stop();
  for (const each of [sharer, ...swarm]) if (!each.destroyed) await stopSharing(each);
  for (const server of [served.server, trackerServer]) server.close().closeAllConnections();
  await rm(home, { recursive: true, force: true });
});

const post = (path: string, request: object = {}, signal?: AbortSignal) =>
  fetch(`${address}/${path}`, { method: 'POST', body: JSON.stringify(request), ...(signal && { signal }) });
const ask = async (path: string, request?: object) => (await post(path, request)).json();
const statusOf = (id: string): Promise<TorrentStatus> => ask('status', { id });

async function open(hash: string, who: string, video_id?: string) {
  const page = new AbortController();
  const request = { info_hash: hash, file_idx: null, file_name: null, trackers: [`${tracker}/${who}`], video_id };
  const { value } = await (await post('open', request, page.signal)).body!.getReader().read();
  return { id: JSON.parse(new TextDecoder().decode(value)).id as string, leave: () => page.abort() };
}

async function waitUntilReady(id: string): Promise<string> {
  await expect.poll(async () => (await statusOf(id)).phase).toBe('ready');
  return (await statusOf(id)).url!;
}

test.runIf(existsSync('/dev/full'))('a film fails with the right verdict if the disk is full', async () => {
  // Opens a stream, which waits until leftover folders are deleted, so that the folder created below isn't.
  await ask('close', { id: (await open('ef'.repeat(20), 'nobody')).id });
  const folder = join(home, 'torrents', `${process.pid}`);
  await mkdir(folder);
  for (let count = 0; count < 3; count++) await symlink('/dev/full', join(folder, `${count}`));
  const { id } = await open(shared.infoHash, 'sharer');
  await expect.poll(() => statusOf(id)).toMatchObject({ phase: 'failed', verdict: 'no_space' });
  // The page may request the status once more after the stream has ended.
  await ask('close', { id });
  expect(await statusOf(id)).toEqual({ phase: 'failed', verdict: 'no_space' });
  await rm(folder, { recursive: true });
});

test('a playing film takes no further space once a download has reserved it', async () => {
  await ask('start', { profile: 'balanced', cacheBytes: 12 * MEGABYTE });
  const { id } = await open(shared.infoHash, 'sharer');
  const url = await waitUntilReady(id);
  isDiskReserved = true;
  expect(film.equals(Buffer.from(await (await fetch(url)).arrayBuffer()))).toBe(true);
  expect(await ask('usage')).toBeLessThan(8 * MEGABYTE);
  await ask('close', { id });
  const next = await open('ab'.repeat(20), 'nobody');
  expect(await ask('usage'), 'the next film gets the space').toBe(0);
  isDiskReserved = false;
  await ask('close', { id: next.id });
});

test('a film plays while it downloads, supports seeking and stays within the cache size', async () => {
  await ask('start', { profile: 'balanced', cacheBytes: 4 * MEGABYTE });
  const { id } = await open(shared.infoHash, 'sharer');
  const url = await waitUntilReady(id);
  expect(url).toMatch(/\/Film\.mkv\?/);
  expect(await ask('usage')).toBeLessThan(4 * MEGABYTE);
  expect(await statusOf(id)).toMatchObject({ peers_live: 1, peers_seen: 1, trackers_answered: 1, trackers_total: 1 });

  const from = 9 * MEGABYTE + 123;
  const part = await fetch(url, { headers: { range: `bytes=${from}-${from + MEGABYTE}` } });
  expect([part.status, part.headers.get('content-range')]).toEqual([
    206,
    `bytes ${from}-${from + MEGABYTE}/${film.length}`,
  ]);
  expect(film.subarray(from, from + MEGABYTE + 1).equals(Buffer.from(await part.arrayBuffer()))).toBe(true);

  // Reads the whole film, including pieces that were dropped in between.
  for (let round = 0; round < 2; round++) {
    expect(film.equals(Buffer.from(await (await fetch(url)).arrayBuffer()))).toBe(true);
    expect(await ask('usage')).toBeLessThanOrEqual(4 * MEGABYTE);
  }
  expect(await ask('clear')).toBe(-1);
  await ask('close', { id });
  expect((await fetch(url)).status).toBe(404);
});

test('the pieces of killed companions are deleted, also in a container, where all have the same process ID', () => {
  expect(leftovers.map(existsSync)).toEqual([false, false, true]);
});

test('the download continues after the film is reopened, and when another peer replaces the first', async () => {
  await ask('clear');
  const first = await open(shared.infoHash, 'sharer');
  const firstUrl = await waitUntilReady(first.id);
  // Waits until all prefetched pieces and the film's end are stored.
  await expect.poll(() => ask('usage')).toBe(2 * MEGABYTE + 2 * shared.pieceLength);
  await ask('close', { id: first.id });

  const { id } = await open(shared.infoHash, 'sharer');
  const url = await waitUntilReady(id);
  // The page remembers subtitle offsets by this part of the URL.
  expect(url.split('?', 1)).toEqual(firstUrl.split('?', 1));
  const readAt = async (from: number) => {
    const part = await fetch(url, { headers: { range: `bytes=${from}-${from + 99_999}` } });
    return film.subarray(from, from + 100_000).equals(Buffer.from(await part.arrayBuffer()));
  };
  expect(await readAt(6 * MEGABYTE)).toBe(true);

  await stopSharing(sharer);
  const rest = readAt(10 * MEGABYTE);
  sharer = startSharer();
  await share(sharer);
  expect(await rest).toBe(true);
  await ask('close', { id });
});

test('a film that is reopened soon still has its pieces, even without peers, or if another was tried', async () => {
  await stopSharing(sharer);
  await ask('close', { id: (await open('ab'.repeat(20), 'nobody')).id });
  const { id, leave } = await open(shared.infoHash, 'nobody');
  const url = await waitUntilReady(id);
  const head = await fetch(url, { headers: { range: 'bytes=0-99999' } });
  expect(film.subarray(0, 100_000).equals(Buffer.from(await head.arrayBuffer()))).toBe(true);

  leave();
  await expect.poll(async () => (await statusOf(id)).phase).toBe('failed');
  expect(await ask('clear')).toBeGreaterThan(MEGABYTE);
  expect(await ask('usage')).toBe(0);
});

test('two pages play the same film, and one goes on when the other leaves', async () => {
  sharer = startSharer();
  await share(sharer);
  const [staying, leaving] = [await open(shared.infoHash, 'sharer'), await open(shared.infoHash, 'sharer')];
  const urls = [await waitUntilReady(staying.id), await waitUntilReady(leaving.id)];
  leaving.leave();
  await expect.poll(async () => (await fetch(urls[1]!, { method: 'HEAD' })).status).toBe(404);
  expect(film.equals(Buffer.from(await (await fetch(urls[0]!)).arrayBuffer()))).toBe(true);
  staying.leave();
  await expect.poll(() => ask('clear')).toBeGreaterThan(0);
});

test('a torrent without peers is reported as such, and plays once there is one', async () => {
  const { id, leave } = await open(shared.infoHash, 'late');
  expect((await statusOf(id)).verdict).toBeUndefined();
  await expect.poll(async () => (await statusOf(id)).verdict).toBe('no_sharers');
  isLateThere = true;
  await waitUntilReady(id);
  leave();
  await expect.poll(() => ask('clear')).toBeGreaterThan(0);
});

test("torrents whose only peer lacks the metadata or the film's beginning are reported as such", async () => {
  const { bitfield } = sharer.torrents[0]!;
  bitfield.set(0, false);
  sharer.add('ba'.repeat(20), { announce: [] });
  // Peers regularly send messages without data.
  const messages = setInterval(() => {
    for (const { wires } of sharer.torrents) for (const wire of wires) wire.keepAlive();
  }, 100);
  for (const { infoHash } of sharer.torrents) {
    const { id } = await open(infoHash, 'sharer');
    await expect.poll(async () => (await statusOf(id)).verdict).toBe('no_sharers');
  }
  clearInterval(messages);
  bitfield.set(0, true);
});

test('a torrent can be reopened at once, with or without closing it first', async () => {
  const warn = vi.spyOn(console, 'warn');
  const hash = 'cd'.repeat(20);
  for (let round = 0; round < 10; round++) {
    const both = await Promise.all([open(hash, 'nobody'), open(hash, 'nobody')]);
    const phases = await Promise.all(both.map(async ({ id }) => (await statusOf(id)).phase));
    expect(phases).not.toContain('failed');
    const closed = both.map(({ id, leave }) => ask('close', { id }).then(leave));
    const { id, leave } = await open(hash, 'nobody');
    await Promise.all(closed);
    expect((await statusOf(id)).phase).not.toBe('failed');
    leave();
  }
  expect(warn).not.toHaveBeenCalled();
});

test("a season's torrent plays the requested episode, and switches to the next one", async () => {
  const season = join(home, 'Season 1');
  await mkdir(season);
  for (const episode of [1, 2, 3]) await writeFile(join(season, `${episode}.mkv`), randomBytes(episode * 100_000));
  const { infoHash } = await share(sharer, season);
  const first = await open(infoHash, 'sharer', 'tt1:1:1');
  expect(await waitUntilReady(first.id)).toMatch(/\/1\.mkv\?/);
  const next = await open(infoHash, 'sharer', 'tt1:1:2');
  expect(await waitUntilReady(next.id)).toMatch(/\/2\.mkv\?/);
  next.leave();
});

test("the last film's pieces are deleted once another film can play", async () => {
  await ask('close-all');
  const last = await open(shared.infoHash, 'sharer');
  await waitUntilReady(last.id);
  await ask('close', { id: last.id });
  const path = join(home, 'Short.mkv');
  await writeFile(path, film.subarray(0, 100_000));
  const { id, leave } = await open((await share(sharer, path)).infoHash, 'sharer');
  await waitUntilReady(id);
  expect(await ask('usage')).toBeLessThan(200_000);
  leave();
});

/** Shares a film with 1 MB pieces. The last peer sends damaged data for the first `damaged` pieces. */
async function shareInSwarm(peers: WebTorrent[], name: string, pieces: number, damaged: number): Promise<string> {
  swarm = peers;
  const path = join(home, name);
  await writeFile(path, film.subarray(0, pieces * MEGABYTE));
  const torrents = [];
  for (const each of peers) torrents.push(await share(each, path, MEGABYTE));
  const { infoHash, store } = torrents.at(-1)!;
  const get = store.get.bind(store);
  store.get = (index, part, done) =>
    index < damaged ? done(null, Buffer.alloc(part!.length!)) : get(index, part, done);
  return infoHash;
}

test('a film plays though one of many slow peers sends damaged data', async () => {
  const peers = [...Array.from({ length: 20 }, () => startSharer(30_000)), startSharer(50_000)];
  const { id, leave } = await open(await shareInSwarm(peers, 'Slow.mkv', 1, 1), 'swarm');
  await waitUntilReady(id);
  leave();
  for (const each of peers) await stopSharing(each);
}, 30_000);

test('a peer with damaged pieces still sends the others once it is the only one left', async () => {
  const peers = [startSharer(2 * MEGABYTE), startSharer(6 * MEGABYTE)];
  const { id, leave } = await open(await shareInSwarm(peers, 'Partly damaged.mkv', 12, 4), 'swarm');
  const url = await waitUntilReady(id);
  const start = await fetch(url, { headers: { range: `bytes=0-${4 * MEGABYTE - 1}` } });
  expect(film.subarray(0, 4 * MEGABYTE).equals(Buffer.from(await start.arrayBuffer()))).toBe(true);
  await stopSharing(peers[0]!);
  const end = await fetch(url, { headers: { range: `bytes=${4 * MEGABYTE}-` } });
  expect(film.subarray(4 * MEGABYTE).equals(Buffer.from(await end.arrayBuffer()))).toBe(true);
  leave();
});
