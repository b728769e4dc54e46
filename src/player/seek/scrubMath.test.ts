import { expect, test } from 'vitest';
import { bubbleTravel, timeAtX } from './scrubMath';

test('positions beyond the track are clamped, and an unknown width or duration gives 0', () => {
  expect([-20, 75, 400].map((x) => timeAtX(x, 300, 120))).toEqual([0, 30, 120]);
  expect([timeAtX(50, 0, 120), timeAtX(50, 300, 0)]).toEqual([0, 0]);
});

test('the bubble stays over the track', () => {
  expect([10, 150, 295].map((x) => bubbleTravel(300, 60, x))).toEqual([0, 120, 240]);
  expect(bubbleTravel(80, 100, 70)).toBe(0);
});
