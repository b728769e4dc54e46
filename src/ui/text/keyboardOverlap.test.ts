/*
 * Checks the rounding and the zero floor of `keyboardOverlap`, with an unmeasurable height counted
 * as no overlap.
 */
import { expect, test } from 'vitest';
import { keyboardOverlap } from './keyboardOverlap';

test.each([
  [400, 100, 600, 0],
  [500, 220.4, 600, 120],
  [500, 220.5, 600, 121],
  [500, Number.NaN, 600, 0],
])('a view at %f, %f high, over a keyboard at %f is covered by %i', (top, height, keyboard, overlap) => {
  expect(keyboardOverlap(top, height, keyboard)).toBe(overlap);
});
