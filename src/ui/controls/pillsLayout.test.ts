import { expect, test } from 'vitest';
import { centeredScrollX, pillsLayout } from './pillsLayout';

const TRACK = 308; // three shares of 100

test.each([
  ['a label that just fits', [84, 40, 40], true, undefined],
  ['a label that does not fit', [84.5, 40, 40], true, [117, 72, 72]],
  ['the same if scrolling is off', [84.5, 40, 40], false, undefined],
  ['a label that is not measured yet', [200, 0, 40], true, undefined],
])('%s', (_case, labels, mayScroll, widths) => {
  expect(pillsLayout(TRACK, labels, mayScroll).widths).toEqual(widths);
});

test('scrolls to the chosen pill, never before the start', () => {
  const widths = [100, 100, 100, 100];
  expect(centeredScrollX(widths, 0, 200)).toBe(0);
  expect(centeredScrollX(widths, 2, 200)).toBe(154);
});
