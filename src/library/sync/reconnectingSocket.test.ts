/*
 * Runs createSyncSocket on simulated time against a fake backend that answers a handshake after
 * 100 ms, by connecting or by refusing the token. The tests read handshakes, the tokens sent so
 * far, to see how often the socket tried, and call drop to end a connection from the backend's
 * side. Delays run out only as pass moves the clock.
 */
import { expect, test } from 'vitest';
import { createSimulatedTime } from '../../../tests/simulation/simulatedTime';
import { createSyncSocket } from './reconnectingSocket';

/**
 * The backend accepts only the token "good". The device first sends the token `held`, and `next` if that is refused.
 */
function createWorld({ held = 'good', next = 'good' as string | null } = {}) {
  const { clock, pass } = createSimulatedTime(0);
  const handshakes: string[] = [];
  let token: string | null = held;
  let drop = () => {};
  const socket = createSyncSocket({
    clock,
    deviceId: 'phone',
    auth: {},
    listeners: { connect() {} },
    async getToken(wasRefused) {
      // The change lasts for later calls too. With null no further handshake follows, so the count
      // stays at 1.
      if (wasRefused) token = next;
      return token;
    },
    openSocket(auth, listeners, onEnd) {
      handshakes.push(`${auth.token}`);
      let isConnected = false;
      clock.after(100, () => {
        isConnected = auth.token === 'good';
        if (isConnected) listeners.connect?.(undefined);
        else onEnd(true);
      });
      drop = () => {
        isConnected = false;
        onEnd(false);
      };
      return { isConnected: () => isConnected, send() {}, close() {} };
    },
  });
  socket.open();
  // drop is reassigned for each new socket, so the wrapper looks it up when called. Returned
  // directly, it would stay the initial empty function.
  return { socket, pass, handshakes, drop: () => drop() };
}

test('after its token has expired, the socket reconnects with a fresh one', async () => {
  const { socket, pass, handshakes } = createWorld({ held: 'old' });
  await pass(3000);
  expect([handshakes, socket.isConnected()]).toEqual([['old', 'good'], true]);
});

test.each([
  ['each token is refused', 'old', 12],
  ['no token is available', null, 1],
])('the delay between attempts grows while %s', async (_, next, most) => {
  const { pass, handshakes } = createWorld({ held: 'old', next });
  await pass(97_000);
  expect(handshakes.length).toBeLessThanOrEqual(most);
  await pass(60_000);
  expect(handshakes.length).toBeGreaterThanOrEqual(next ? 4 : 1);
});

test('the delay is short after a long connection, and grows if each connection drops at once', async () => {
  const { socket, pass, handshakes, drop } = createWorld();
  for (let round = 0; round < 3; round++) {
    await pass(60_000);
    drop();
    await pass(2500);
    expect(socket.isConnected()).toBe(true);
  }
  // Emptied in place, since the fake openSocket keeps pushing to this same array.
  handshakes.length = 0;
  for (let second = 0; second < 120; second++) {
    if (socket.isConnected()) drop();
    await pass(1000);
  }
  expect(handshakes.length).toBeLessThan(12);
  socket.close();
  handshakes.length = 0;
  await pass(60_000);
  expect(handshakes).toEqual([]);
});
