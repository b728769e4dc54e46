import { expect, test } from 'vitest';
import type { AppStateValue } from '#/platform/device/appState';
import { createListeners } from '#/platform/subscription';
import { createSimulatedTime } from '../../../tests/simulation/simulatedTime';
import { createBackendOnline } from './backendOnline';

/** While `isAway` is set, each emit makes the subscribers call `tryLater`, as after a failed request. */
function createWorld({ subscribers = 1 } = {}) {
  const { clock, pass } = createSimulatedTime(0);
  const network = createListeners('test');
  const token = createListeners<[boolean]>('test');
  const appState = createListeners<[AppStateValue]>('test');
  const backendOnline = createBackendOnline({
    clock,
    onNetworkReturn: network.add,
    subscribeAccessToken: token.add,
    onAppStateChange: appState.add,
  });
  const world = { isAway: true, emits: [] as number[] };
  backendOnline.subscribe(() => world.emits.push(clock.now() / 1000));
  for (let index = 0; index < subscribers; index++) {
    backendOnline.subscribe(() => world.isAway && clock.after(10, backendOnline.tryLater));
  }
  const end = backendOnline.connect();
  return { world, backendOnline, network, token, appState, pass, end };
}

test('failed requests share one emit, which is repeated with growing delays until all succeed', async () => {
  const { world, backendOnline, pass } = createWorld({ subscribers: 3 });
  backendOnline.tryLater();
  await pass(200_000);
  expect(world.emits.map(Math.round)).toEqual([2, 6, 14, 30, 62, 122, 182]);
  world.isAway = false;
  await pass(1_000_000);
  expect(world.emits).toHaveLength(8);
  backendOnline.tryLater();
  await pass(2000);
  expect(world.emits).toHaveLength(9);
});

test('sendUnsent sends at once, and returns after five seconds what is still unsent', async () => {
  const { backendOnline, pass } = createWorld();
  const waiting = new Set(['library', 'settings']);
  const sent: string[] = [];
  for (const name of ['library', 'settings', 'addons'] as const) {
    backendOnline.addUnsent({
      name,
      isThere: () => waiting.has(name),
      async send() {
        sent.push(name);
        if (name === 'library') return new Promise(() => {});
        waiting.delete(name);
      },
    });
  }
  const leaving = backendOnline.sendUnsent();
  waiting.add('addons');
  await pass(5000);
  expect([sent, await leaving]).toEqual([
    ['library', 'settings'],
    ['library', 'addons'],
  ]);
  waiting.clear();
  expect(await backendOnline.sendUnsent()).toEqual([]);
});

test.each<[string, (world: ReturnType<typeof createWorld>) => void]>([
  ['the network is back', ({ network }) => network.emit()],
  ['the socket is back', ({ backendOnline }) => backendOnline.noteSocketConnected()],
  ['a session has begun', ({ token }) => token.emit(true)],
  ['the user returns while a retry is due', ({ appState }) => appState.emit('active')],
])('emits at once and resets the delay when %s', async (_, happen) => {
  const world = createWorld();
  world.backendOnline.tryLater();
  await world.pass(100_000);
  world.world.emits.length = 0;
  happen(world);
  await world.pass(3000);
  expect(world.world.emits.map(Math.round)).toEqual([100, 102]);
  world.end();
  await world.pass(100_000);
  expect(world.world.emits).toHaveLength(2);
});

test('the first response after a failure causes an emit, unless an emit triggered the request', async () => {
  const { world, backendOnline, pass } = createWorld();
  const note = (...results: boolean[]) => results.forEach(backendOnline.noteRequest);
  note(true, false, false, true, true);
  await pass(1000);
  expect(world.emits).toEqual([0]);
  for (let round = 0; round < 100; round++) {
    note(true, false);
    await pass(80);
  }
  expect(world.emits.map(Math.round)).toEqual([0, 2, 6]);
});

test('does not emit without a reason', async () => {
  const { world, backendOnline, token, appState, pass } = createWorld();
  token.emit(false);
  appState.emit('active');
  backendOnline.noteRequest(true);
  await pass(100_000);
  expect(world.emits).toEqual([]);
});
