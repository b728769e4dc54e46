import { expect, test } from 'vitest';
import { createFrostQueue } from './frostQueue';

test('grants four badges per frame, each time after an idle callback, and skips cancelled ones', () => {
  const idle: (() => void)[] = [];
  const frames: (() => void)[] = [];
  const request = createFrostQueue({ whenIdle: (run) => idle.push(run), onNextFrame: (run) => frames.push(run) });
  const granted: number[] = [];
  const leave = Array.from({ length: 11 }, (_, index) => request(() => granted.push(index)));
  leave[1]?.();
  expect([idle.length, frames.length]).toEqual([1, 0]);

  const perFrame = [];
  for (const rest of idle) {
    rest();
    frames.pop()?.();
    perFrame.push(granted.length);
  }
  expect(perFrame).toEqual([4, 8, 10]);
  expect(granted).toEqual([0, 2, 3, 4, 5, 6, 7, 8, 9, 10]);
  request(() => granted.push(11));
  expect(idle.length).toBe(4);
});
