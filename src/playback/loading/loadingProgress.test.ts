import { expect, test } from 'vitest';
import { resolveLoadingProgress } from './loadingProgress';

test.each([
  [3, 10, { completed: 3, total: 10, fraction: 0.3 }],
  [12, 10, { completed: 10, total: 10, fraction: 1 }],
  [0, 0, null],
  [-1, 5, null],
  [Number.NaN, 5, null],
])('%d of %d', (completed, total, resolved) => {
  expect(resolveLoadingProgress({ completed, total })).toEqual(resolved);
});
