import { expect, test } from 'vitest';
import { createOptimisticValue } from './optimisticValue';

function setUp() {
  const seen: string[] = [];
  return { seen, value: createOptimisticValue<string>('start', (shown) => seen.push(shown)) };
}

function pendingResult() {
  let give: (value: string) => void = () => {};
  const result = new Promise<string>((resolve) => {
    give = resolve;
  });
  return { result, give };
}

test.each([
  [true, true, 'second'],
  [false, true, 'second'],
  [true, false, 'first'],
  [false, false, 'start'],
])(
  'after two quick moves, of which the first succeeds: %s, the second: %s, the value is "%s"',
  async (first, second, end) => {
    const { seen, value } = setUp();
    const move = (wanted: string, isTaken: boolean) =>
      value.move(wanted, () => (isTaken ? Promise.resolve(wanted) : Promise.reject(new Error('refused'))));
    const outcomes = await Promise.allSettled([move('first', first), move('second', second)]);
    expect(seen).toEqual(['first', 'second', 'second', end]);
    expect(outcomes.map(({ status }) => status === 'fulfilled')).toEqual([first, second]);
  },
);

test('a read that overlaps with a move is ignored, a later one is not', async () => {
  const { seen, value } = setUp();
  const { result, give } = pendingResult();
  const before = value.read(() => result);
  const move = value.move('moved', async () => 'moved');
  const during = value.read(() => result);
  await move;
  give('stale');
  await Promise.all([before, during]);
  await value.read(async () => 'changed elsewhere');
  expect(seen).toEqual(['moved', 'moved', 'changed elsewhere']);
});

test('writes run one after another', async () => {
  const { value } = setUp();
  const { result, give } = pendingResult();
  const arrived: string[] = [];
  const arrive = (wanted: string) => {
    arrived.push(wanted);
    return wanted;
  };
  const moves = [value.move('slow', () => result.then(arrive)), value.move('quick', async () => arrive('quick'))];
  await Promise.resolve();
  give('slow');
  await Promise.all(moves);
  expect(arrived).toEqual(['slow', 'quick']);
});
