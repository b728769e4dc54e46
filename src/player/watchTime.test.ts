import { expect, test } from 'vitest';
import { createSimulatedTime } from '../../tests/simulation/simulatedTime';
import { countWatchTime, type InsightsSession } from './watchTime';

/** `stretches` are seconds of playing, pausing, playing and so on. Then the player closes. */
async function watch(...stretches: number[]) {
  const { clock, pass } = createSimulatedTime(1000);
  const sent: InsightsSession[] = [];
  let paused = true;
  const close = countWatchTime(
    { contentId: 'tt1', type: 'series', title: 'A title', season: 1, episode: 2, profileId: undefined },
    { clock, getPaused: () => paused, onPageUnload: () => () => {}, send: (checkpoint) => sent.push(checkpoint) },
  );
  for (const seconds of stretches) {
    paused = !paused;
    await pass(seconds * 1000);
  }
  close();
  await pass(60_000);
  return sent;
}

test.each([
  [[65], [30, 30, 5]],
  [[30], [30]],
  [[0, 95], []],
  [
    [20, 100, 15],
    [30, 5],
  ],
])('played and paused for %j gives checkpoints of %j', async (stretches, seconds) => {
  expect((await watch(...stretches)).map(({ activeSeconds }) => activeSeconds)).toEqual(seconds);
});

test('all checkpoints share a key, and only the last one ends the viewing', async () => {
  const [first, last] = await watch(35);
  expect(first).toMatchObject({
    clientIdempotencyKey: 'tt1:series:1:2:null:1000',
    startedAt: '1970-01-01T00:00:01.000Z',
  });
  expect(first).not.toHaveProperty('endedAt');
  expect(last).toEqual({
    ...first,
    activeSeconds: 5,
    startedAt: '1970-01-01T00:00:31.000Z',
    endedAt: '1970-01-01T00:00:36.000Z',
    completed: false,
  });
});

test('a clock that is set back by a day loses only the seconds until the next count', async () => {
  const { clock, pass } = createSimulatedTime(86_400_000);
  const sent: number[] = [];
  let aheadMs = 0;
  const close = countWatchTime(
    { contentId: 'tt1', type: 'movie', title: 'A title', season: undefined, episode: undefined, profileId: undefined },
    {
      clock: { ...clock, now: () => clock.now() + aheadMs },
      getPaused: () => false,
      onPageUnload: () => () => {},
      send: ({ activeSeconds }) => sent.push(activeSeconds),
    },
  );
  aheadMs = -86_000_000;
  await pass(40_000);
  close();
  expect(sent).toEqual([30]);
});
