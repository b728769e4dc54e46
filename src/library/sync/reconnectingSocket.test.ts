import { expect, test } from 'vitest';
import { createSimulatedTime } from '../../../tests/simulation/simulatedTime';
import { createSyncSocket } from './reconnectingSocket';

/** An account that takes one token, and a device that gets it only when it hears that the one it has was refused. */
function createWorld({ held = 'good', next = 'good' as string | null } = {}) {
  const { clock, pass } = createSimulatedTime(0);
  const handshakes: string[] = [];
  let token: string | null = held;
  let drop = () => {};
  const line = createSyncSocket({
    clock,
    deviceId: 'phone',
    auth: {},
    listeners: { connect() {} },
    async getToken(wasRefused) {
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
  line.open();
  return { line, pass, handshakes, drop: () => drop() };
}

test('a line whose token ran out comes back with a fresh one', async () => {
  const { line, pass, handshakes } = createWorld({ held: 'old' });
  await pass(3000);
  expect([handshakes, line.isConnected()]).toEqual([['old', 'good'], true]);
});

test.each([
  ['each token is refused', 'old', 12],
  ['no token can be had', null, 1],
])('the attempts become rare while %s', async (_, next, most) => {
  const { pass, handshakes } = createWorld({ held: 'old', next });
  await pass(97_000);
  expect(handshakes.length).toBeLessThanOrEqual(most);
  await pass(60_000);
  expect(handshakes.length).toBeGreaterThanOrEqual(next ? 4 : 1);
});

test('a line that stood for a while is opened anew at once, and one that drops each time ever later', async () => {
  const { line, pass, handshakes, drop } = createWorld();
  for (let round = 0; round < 3; round++) {
    await pass(60_000);
    drop();
    await pass(2500);
    expect(line.isConnected()).toBe(true);
  }
  handshakes.length = 0;
  for (let second = 0; second < 120; second++) {
    if (line.isConnected()) drop();
    await pass(1000);
  }
  expect(handshakes.length).toBeLessThan(12);
  line.close();
  handshakes.length = 0;
  await pass(60_000);
  expect(handshakes).toEqual([]);
});
