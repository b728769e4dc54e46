import type { StatsFs } from 'node:fs';
import { constants } from 'node:os';
import { afterAll, expect, test, vi } from 'vitest';
import { startTestCompanion } from '../testCompanion';
import { toWholeFileFailure } from './wholeFile';

const disk = vi.hoisted(() => ({ blocks: 1, free: 100_000 }));
vi.mock('node:fs/promises', async (importOriginal) => ({
  ...(await importOriginal<object>()),
  statfs: async () => ({ blocks: disk.blocks, bavail: disk.free, bsize: 1 }) as StatsFs,
}));

const { origin, ask, startHost, stop } = await startTestCompanion();
afterAll(stop);

test.each([
  ['leaves space on a disk that fills up meanwhile', 1, 'space'],
  ['may use a disk that reports no size', 0, undefined],
])('a local copy of a film %s', async (_, blocks, cause) => {
  Object.assign(disk, { blocks, free: 100_000 });
  const head = Buffer.concat([Buffer.from([0, 0, 0, 8]), Buffer.from('ftyp'), Buffer.from([0, 0, 35, 48])]);
  const film = Buffer.concat([head, Buffer.from('mdat'), Buffer.alloc(50_000)]);
  const host = await startHost((_, response) => {
    response.writeHead(200, { 'content-length': film.length, 'accept-ranges': 'none' }).write(film.subarray(0, 20_000));
    if (disk.free === 100_000) disk.free = 10_000;
    response.end(film.subarray(20_000));
  });
  const body = JSON.stringify({ url: `${host}/phone.mp4`, headers: {} });
  const opened = await (await ask('/films', { body })).body!.getReader().read();
  const { address } = JSON.parse(new TextDecoder().decode(opened.value).split('\n')[0]!);
  const response = await fetch(origin + address, { headers: { range: 'bytes=0-' } });
  await response.arrayBuffer().catch(() => {});
  const traffic = await ask(`/films/${address.split('/')[2]}/traffic`, {});
  expect((await traffic.json()).failure?.cause).toBe(cause);
});

test('an exceeded quota counts as a full disk', () => {
  const errno = -constants.errno.EDQUOT;
  const error = Object.assign(new Error('write'), { errno, code: `Unknown system error ${errno}` });
  expect(toWholeFileFailure(error)).toMatchObject({ reason: 'space' });
});
