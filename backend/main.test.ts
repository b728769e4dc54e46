/*
 * Starts backend processes on a temporary data folder and checks how they share, hand over or
 * refuse the accounts in it. `start` launches a process and records it in `started`, so that the
 * closing hook can stop them all before the folder is deleted. The tests wait for `ready`, talk to
 * the announced address over HTTP, and read what a process prints through the `log` callback.
 */
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer, request } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { startProcess } from '../scripts/processes.mjs';
import { backendClient } from '../tests/backend';

/**
 * The first two tests use this folder itself, and processes end only after the last test, so the
 * second test's backend meets those of the first. The other tests use subfolders to stay out of
 * that contest.
 */
const home = mkdtempSync(join(tmpdir(), 'kinzo-main-'));
const started: ReturnType<typeof startProcess>[] = [];
afterAll(async () => {
  await Promise.all(started.map(({ stop }) => stop()));
  rmSync(home, { recursive: true, force: true });
});

/**
 * `env` is spread last, so a test can replace the folder and port. KINZO_TEST must not be '1',
 * since the backend would then keep its data in memory and never ask for the lock under test.
 */
function start(env: Record<string, string>, log = (_text: string) => {}) {
  const own = { KINZO_HOME: home, KINZO_PORT: '0', KINZO_TEST: '', ...env };
  const backend = startProcess('backend', { env: own, log });
  started.push(backend);
  return backend;
}

/**
 * Listening on port 0 makes the system pick an unused port, which is released again for the
 * backend to take.
 */
async function freePort(): Promise<string> {
  const server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  server.close();
  return String(port);
}

test('a backend with a public URL takes the accounts over, and another Kinzo on this computer keeps using them', async () => {
  const forFriends = { KINZO_PUBLIC_URL: 'https://kinzo.example', KINZO_PORT: await freePort() };
  const own = backendClient((await start({}).ready).address);
  const { email, password } = await own.createAccount({ confirmed: false });
  const canSignIn = (at: typeof own) =>
    at.signIn(email, password).then(
      () => true,
      () => false,
    );
  // The second turn shows that the ordinary Kinzo can give the accounts away again after getting
  // them back.
  for (let turn = 0; turn < 2; turn++) {
    const shared = start(forFriends);
    const friends = backendClient((await shared.ready).address);
    expect(friends.address).toBe(`http://127.0.0.1:${forFriends.KINZO_PORT}`);
    // `own` still uses its first address. Its process has to forward that port to the new owner,
    // which takes a moment, hence the polling.
    await expect.poll(() => canSignIn(own)).toBe(true);
    expect(await canSignIn(friends)).toBe(true);
    // SIGKILL runs no shutdown code, so the other process has to notice the end without being
    // told.
    shared.child.kill('SIGKILL');
    await expect.poll(() => canSignIn(own)).toBe(true);
  }
});

test('a backend with a public URL says why it can’t start, and uses no other port', async () => {
  const KINZO_PUBLIC_URL = 'https://kinzo.example';
  const { address } = await start({ KINZO_PUBLIC_URL }).ready;
  // The first one never yields, so this one gives up after 20 seconds at the latest.
  await expect(start({ KINZO_PUBLIC_URL }).ready).rejects.toThrow(`answers at ${address}. End it`);
  // With a folder of its own, the lock is free and only the occupied port can stop the start.
  const elsewhere = { KINZO_HOME: join(home, 'elsewhere'), KINZO_PORT: new URL(address).port };
  await expect(start({ KINZO_PUBLIC_URL, ...elsewhere }).ready).rejects.toThrow(`Port ${elsewhere.KINZO_PORT}`);
});

test('if two computers open the same folder, the first one exits before it writes again', async () => {
  const shared = { KINZO_HOME: join(home, 'network') };
  let said = '';
  const first = start(shared, (text) => {
    said += text;
  });
  const one = backendClient((await first.ready).address);
  await one.createAccount({ confirmed: false });
  // Simulates a second computer, which can't connect to the first one's socket.
  rmSync(join(shared.KINZO_HOME, 'accounts.sock'));
  const other = backendClient((await start(shared).ready).address);
  const { email, password } = await other.createAccount({ confirmed: false });
  // The first process kills itself instead of answering, so the client sees a broken connection
  // and not an HTTP error.
  await expect(one.createAccount({ confirmed: false })).rejects.toThrow('fetch failed');
  await first.ended;
  expect(said).toMatch(/Another computer has opened the accounts in .*network\./);
  await other.signIn(email, password);
});

test('text from outside is printed without control characters', async () => {
  let said = '';
  const backend = start({ KINZO_HOME: join(home, 'console') }, (text) => {
    said += text;
  });
  const { port } = new URL((await backend.ready).address);
  await once(request({ port, headers: { Origin: 'x\u009b2J' } }).end(), 'response');
  await expect.poll(() => said).toContain('Refused a request from the web page "x\\u{9b}2J"');
});
