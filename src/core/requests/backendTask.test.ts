import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createListeners } from '#/platform/subscription';
import { createSimulatedTime } from '../../../tests/simulation/simulatedTime';
import { createBackendTask } from './backendTask';
import { RequestFailure } from './requestClient';

/** Creates a task whose work takes a second, and fails if `status` isn't 200. */
function createWorld() {
  const { clock, pass } = createSimulatedTime(0);
  const reached = createListeners('test');
  const tryLater = vi.fn();
  const world = { status: 200, starts: [] as number[], ends: [] as boolean[] };
  const task = createBackendTask(
    { clock, backendOnline: { subscribe: reached.add, tryLater, addUnsent: vi.fn() } },
    {
      name: 'Test',
      async work() {
        world.starts.push(clock.now());
        await new Promise<void>((resolve) => void clock.after(1000, resolve));
        if (world.status === 200) return;
        const failure = new RequestFailure('ERR_BAD_STATUS', '', { method: 'GET', baseURL: '', url: '' });
        failure.response = { status: world.status, headers: {}, data: null };
        throw failure;
      },
      onEnd: (hasSucceeded) => world.ends.push(hasSucceeded),
    },
  );
  task.connect();
  return { world, task, pass, backendOnline: () => reached.emit(), tryLater };
}

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));
afterEach(() => void vi.restoreAllMocks());

test('calls during a run share the next one, and a burst of changes causes one run', async () => {
  const { world, task, pass } = createWorld();
  const results = [task.run(), task.run(), task.run()];
  await pass(5000);
  expect([await Promise.all(results), world.starts]).toEqual([
    [true, true, true],
    [0, 1000],
  ]);
  task.runSoon();
  await pass(1500);
  task.runSoon();
  await pass(10_000);
  expect(world.starts).toEqual([0, 1000, 8500]);
});

test.each([
  [503, 1],
  [500, 1],
  [422, 0],
])(
  'work that fails with %i runs again when the backend is online, and calls tryLater %i times',
  async (status, times) => {
    const { world, task, pass, backendOnline, tryLater } = createWorld();
    backendOnline();
    await pass(2000);
    expect(world.starts).toEqual([]);
    world.status = status;
    void task.run();
    await pass(2000);
    expect(tryLater).toHaveBeenCalledTimes(times);
    world.status = 200;
    for (let sent = 0; sent < 3; sent++) {
      backendOnline();
      await pass(2000);
    }
    expect(world.ends).toEqual([false, true]);
  },
);

test('refused work is repeated ever more rarely, but a direct call runs it at once', async () => {
  const { world, task, pass, backendOnline } = createWorld();
  world.status = 403;
  void task.run();
  for (let minute = 0; minute < 120; minute++) {
    backendOnline();
    await pass(60_000);
  }
  expect(world.starts.length).toBeLessThanOrEqual(6);
  world.status = 200;
  expect(await Promise.all([task.run(), pass(2000)])).toEqual([true, undefined]);
});

test('reset drops running and queued work', async () => {
  const { world, task, pass, tryLater } = createWorld();
  world.status = 503;
  const before = task.run();
  const follower = task.run();
  await pass(500);
  task.reset();
  task.runSoon();
  task.reset();
  await pass(10_000);
  expect([await before, await follower, world.starts, world.ends]).toEqual([false, false, [0], []]);
  expect(tryLater).not.toHaveBeenCalled();
});
