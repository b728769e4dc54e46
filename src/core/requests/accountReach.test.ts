import { expect, test } from 'vitest';
import type { AppStateValue } from '#/platform/device/appState';
import { createListeners } from '#/platform/subscription';
import { createSimulatedTime } from '../../../tests/simulation/simulatedTime';
import { createBackendOnline } from './backendOnline';

/** With followers that fail each time they are told, unless the account can be reached. */
function createWorld({ followers = 1 } = {}) {
  const { clock, pass } = createSimulatedTime(0);
  const network = createListeners('test');
  const token = createListeners<[boolean]>('test');
  const appState = createListeners<[AppStateValue]>('test');
  const reach = createBackendOnline({
    clock,
    onNetworkReturn: network.add,
    subscribeAccessToken: token.add,
    onAppStateChange: appState.add,
  });
  const world = { isAway: true, told: [] as number[] };
  reach.subscribe(() => world.told.push(clock.now() / 1000));
  for (let index = 0; index < followers; index++) {
    reach.subscribe(() => world.isAway && clock.after(10, reach.tryLater));
  }
  const end = reach.connect();
  return { world, reach, network, token, appState, pass, end };
}

test('those who could not ask are told together, ever more rarely, and no more once nobody fails', async () => {
  const { world, reach, pass } = createWorld({ followers: 3 });
  reach.tryLater();
  await pass(200_000);
  expect(world.told.map(Math.round)).toEqual([2, 6, 14, 30, 62, 122, 182]);
  world.isAway = false;
  await pass(1_000_000);
  expect(world.told).toHaveLength(8);
  reach.tryLater();
  await pass(2000);
  expect(world.told).toHaveLength(9);
});

test('whoever leaves has everybody send at once what waits, and hears after five seconds what did not arrive', async () => {
  const { reach, pass } = createWorld();
  const waiting = new Set(['library', 'settings']);
  const sent: string[] = [];
  for (const name of ['library', 'settings', 'addons'] as const) {
    reach.addUnsent({
      name,
      isThere: () => waiting.has(name),
      async send() {
        sent.push(name);
        if (name === 'library') return new Promise(() => {});
        waiting.delete(name);
      },
    });
  }
  const leaving = reach.sendUnsent();
  waiting.add('addons');
  await pass(5000);
  expect([sent, await leaving]).toEqual([
    ['library', 'settings'],
    ['library', 'addons'],
  ]);
  waiting.clear();
  expect(await reach.sendUnsent()).toEqual([]);
});

test.each<[string, (world: ReturnType<typeof createWorld>) => void]>([
  ['the network is back', ({ network }) => network.emit()],
  ['the socket is back', ({ reach }) => reach.noteSocketConnected()],
  ['there is a session', ({ token }) => token.emit(true)],
  ['the user is back while something waits', ({ appState }) => appState.emit('active')],
])('everyone is told at once, and the delay begins anew, when %s', async (_, happen) => {
  const world = createWorld();
  world.reach.tryLater();
  await world.pass(100_000);
  world.world.told.length = 0;
  happen(world);
  await world.pass(3000);
  expect(world.world.told.map(Math.round)).toEqual([100, 102]);
  world.end();
  await world.pass(100_000);
  expect(world.world.told).toHaveLength(2);
});

test('the first answer after none is a reason, unless it is the answer to what the signal itself brought about', async () => {
  const { world, reach, pass } = createWorld();
  const note = (...results: boolean[]) => results.forEach(reach.noteRequest);
  note(true, false, false, true, true);
  await pass(1000);
  expect(world.told).toEqual([0]);
  for (let round = 0; round < 100; round++) {
    note(true, false);
    await pass(80);
  }
  expect(world.told.map(Math.round)).toEqual([0, 2, 6]);
});

test('nothing is said while there is no reason', async () => {
  const { world, reach, token, appState, pass } = createWorld();
  token.emit(false);
  appState.emit('active');
  reach.noteRequest(true);
  await pass(100_000);
  expect(world.told).toEqual([]);
});
