/*
 * Takes locks repeatedly within one process to check that a folder has one owner at a time,
 * whichever path its socket ends up at.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { acquireLock, type LockOwner } from './dataLock';

const home = mkdtempSync(join(tmpdir(), 'kinzo-owner-'));
afterAll(() => rmSync(home, { recursive: true }));

test.each([
  ['short', 'a'],
  ['longer than the name of a socket can be', 'a'.repeat(200)],
  ['on a disk without socket support', 'b'],
])('a folder whose path is %s has one owner at a time', async (_what, name) => {
  const folder = join(home, name);
  // With a folder at its path, a socket can be neither created nor removed, so the lock must use another path.
  if (name === 'b') mkdirSync(join(folder, 'data.sock', 'x'), { recursive: true });
  const first = (await acquireLock(folder, 'data')) as LockOwner;
  // Its path differs only at the end, so with the name of 200 letters a truncated socket path
  // would give both folders the same lock.
  const beside = (await acquireLock(`${folder}-beside`, 'data')) as LockOwner;
  beside.publishAddress('another');
  // Must come before the second attempt, which waits for the owner's address.
  first.publishAddress('the first');
  const second = await acquireLock(folder, 'data');
  expect(second).toMatchObject({ address: 'the first' });
  first.leave();
  if ('gone' in second) await second.gone;
  const next = await acquireLock(folder, 'data');
  expect(next).toHaveProperty('publishAddress');
  (next as LockOwner).leave();
  beside.leave();
});

test('a folder has one owner, also when a short link leads to its long path', async () => {
  const folder = join(home, 'c'.repeat(200));
  // The socket path through the link can be short enough to use when the folder's real one isn't.
  // If the link weren't resolved first, the two attempts could use different sockets.
  const link = join(home, 'link');
  mkdirSync(folder);
  symlinkSync(folder, link, 'junction');
  const first = (await acquireLock(link, 'data')) as LockOwner;
  first.publishAddress('the first');
  expect(await acquireLock(folder, 'data')).toMatchObject({ address: 'the first' });
  first.leave();
});
