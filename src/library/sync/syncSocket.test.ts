/*
 * Runs the client socket against a real HTTP server with the backend's socket layer, stubbing only
 * the session check. One test takes connections through refusal, loss and failure to connect. Each
 * `onEnd` call appends its flag to the shared `ends`, so a repeated call would show up as an extra
 * element in a later comparison.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import type { Sessions } from '../../../backend/accounts/sessions';
import { createLiveSockets } from '../../../backend/sync/liveSockets';
import { syncSocketTo } from './syncSocket';

/** The real backend's sockets, which accept only the token "good". */
async function startAccount() {
  const http = createServer();
  const sockets = createLiveSockets(() => true);
  const check = (token: string) => {
    if (token !== 'good') throw new Error('This token ran out');
    return { accountId: 'account', sessionId: 'session' };
  };
  sockets.attach(http, { check } as unknown as Sessions, () => {});
  // Port 0 lets the system pick a free port, so the address can be read only after listening has
  // begun.
  await new Promise<void>((resolve) => http.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void sockets.close());
  return { sockets, address: `http://127.0.0.1:${(http.address() as AddressInfo).port}` };
}

test('a socket calls onEnd once: when it is refused, lost, or cannot connect', async () => {
  const { sockets, address } = await startAccount();
  const ends: boolean[] = [];
  const received: unknown[] = [];
  const open = (token: string, to = address) => {
    const listeners = {
      connect: () => received.push('connect'),
      changes: (payload: unknown) => received.push(payload),
    };
    return syncSocketTo(to)({ token, deviceId: 'phone' }, listeners, (wasRefused) => ends.push(wasRefused));
  };
  // `check` throws after the transport has opened but before `connect`, so `isWaiting` is still
  // true.
  open('old');
  await expect.poll(() => ends).toEqual([true]);
  const socket = open('good');
  await expect.poll(socket.isConnected).toBe(true);
  sockets.send('account', 'changes', 'something');
  await expect.poll(() => received).toEqual(['connect', 'something']);
  sockets.drop();
  await expect.poll(() => ends).toEqual([true, false]);
  expect(socket.isConnected()).toBe(false);
  // No transport opens here, so the flag stays false.
  open('good', 'http://127.0.0.1:1');
  await expect.poll(() => ends).toEqual([true, false, false]);
});
