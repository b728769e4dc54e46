import { createHash, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { createServer as createHttpServer } from 'node:http';
import { type AddressInfo, createServer, type Server, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { afterAll, expect, onTestFinished, test } from 'vitest';
import { startCompanion } from '../../tests/hosts/ownCompanion';
import { PieceStore } from './pieceStore';

const home = await mkdtemp(join(tmpdir(), 'kinzo-peers-'));
const { child, request, errorOutput } = await startCompanion({ KINZO_HOME: home, KINZO_DIST: '.', KINZO_PORT: '0' });
afterAll(async () => {
  child.kill();
  await once(child, 'exit');
  await rm(home, { recursive: true, force: true });
});

async function listen(server: Server): Promise<number> {
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void server.close());
  return (server.address() as AddressInfo).port;
}

/** Opens a torrent. Returns a function that requests its phase. */
async function open(hash: string, tracker: string): Promise<() => Promise<string>> {
  const reader = (await request('torrents/open', { info_hash: hash, trackers: [tracker] })).body!.getReader();
  onTestFinished(() => reader.cancel());
  const stream = JSON.parse(new TextDecoder().decode((await reader.read()).value));
  return async () => (await (await request('torrents/status', stream)).json()).phase;
}

/** Opens a torrent whose only peer completes the handshake and then sends `messages`. */
async function meet(hash: string, messages: string[]) {
  const peer = createServer();
  const port = await listen(peer);
  const peerAddress = Buffer.from([127, 0, 0, 1, port >> 8, port & 255]).toString('latin1');
  const tracker = createHttpServer((_request, response) =>
    response.end(`d8:intervali900e5:peers6:${peerAddress}e`, 'latin1'),
  );
  const connection = once(peer, 'connection') as Promise<[Socket]>;
  const phase = await open(hash, `http://127.0.0.1:${await listen(tracker)}/announce`);
  const [socket] = await connection;
  // The companion is expected to disconnect this peer.
  socket.on('error', () => {});
  const [greeting] = (await once(socket, 'data')) as [Buffer];
  socket.write(Buffer.concat([greeting.subarray(0, 48), randomBytes(20)]));
  for (const message of messages) {
    const length = Buffer.alloc(4);
    length.writeUInt32BE(message.length);
    socket.write(Buffer.concat([length, Buffer.from(message, 'latin1')]));
  }
  return { socket, phase };
}

test.each([
  ['a message without its number', '\x04'],
  ['an empty extension message', '\x14\x01'],
  ['a message of 2 MB', ' '.repeat(2e6)],
])('a peer that sends %s is dropped, and the search goes on', async (_what, message) => {
  const { socket, phase } = await meet(randomBytes(20).toString('hex'), [message]);
  await expect.poll(() => socket.destroyed).toBe(true);
  expect(await phase()).toBe('searching');
});

test.each([
  ['to its own start', 'l-3:e'],
  ['to the first byte of the message', `l${'le'.repeat(5000)}-10008:`],
])('a text whose negative length leads back %s does not stop the companion', async (_where, message) => {
  const { socket } = await meet(randomBytes(20).toString('hex'), [`\x14\0${message}`, '\x04']);
  await expect.poll(() => socket.destroyed).toBe(true);
});

const ONE_PIECE = `4:name1:a12:piece lengthi16384e6:pieces20:${'a'.repeat(20)}e`;
test.each([
  ['too few pieces', `d6:lengthi500000e${ONE_PIECE}`],
  ['an empty film', 'd6:lengthi0e4:name1:a12:piece lengthi16384e6:pieces0:e'],
  ['too many files', `d5:filesl${'d6:lengthi0e4:pathl1:aee'.repeat(5000)}d6:lengthi1e4:pathl1:beee${ONE_PIECE}`],
])('a torrent with %s fails', async (_what, info) => {
  const parts = info.match(/.{1,16384}/g)!;
  const { phase } = await meet(createHash('sha1').update(info).digest('hex'), [
    `\x14\0d1:md11:ut_metadatai1ee13:metadata_sizei${info.length}ee`,
    ...parts.map((part, at) => `\x14\x01d8:msg_typei1e5:piecei${at}e10:total_sizei${info.length}ee${part}`),
  ]);
  await expect.poll(phase).toBe('failed');
});

test('a tracker address that makes the engine throw does not end the companion', async () => {
  const phase = await open(randomBytes(20).toString('hex'), 'udp://127.0.0.1:0');
  await expect.poll(errorOutput).toContain('ERR_SOCKET_BAD_PORT');
  expect(await phase()).toBe('searching');
});

test('a read beyond the end of a piece fails', async () => {
  const store = new PieceStore(join(home, 'pieces'), async () => 100);
  onTestFinished(() => store.clear());
  store.chunkLength = 5;
  await promisify(store.put).call(store, 0, Buffer.from('piece'));
  const get = (offset: number, length: number) => promisify(store.get).call(store, 0, { offset, length });
  expect(String(await get(2, 3))).toBe('ece');
  await expect(get(2, 16_384)).rejects.toThrow();
});
