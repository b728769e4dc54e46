import { expect, test } from 'vitest';
import { rowLogoLayout } from './trackerLogoLayout';

test('a wide logo moves left to keep clear of the label, a square one is centred in its slot', () => {
  const pindle = rowLogoLayout({ kind: 'pindle-mark' });
  expect(pindle.width).toBeCloseTo(32.78, 2);
  expect(pindle.shiftX).toBeCloseTo(-2.39, 2);
  expect(pindle.clearRight).toBeCloseTo(16);
  expect(rowLogoLayout({ kind: 'simkl-logo' })).toEqual({
    height: 28,
    width: 28,
    shiftX: 0,
    clearLeft: 22,
    clearRight: 16,
  });
});
