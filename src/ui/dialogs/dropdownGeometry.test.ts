import { expect, it } from 'vitest';
import { dropdownGeometry } from './dropdownGeometry';
import { startsRun } from './runs';

it.each([
  ['above, where below has no room', { x: 20, y: 700, w: 120, h: 44 }, 200, [150, 200, 20, 494]],
  ['inside the right margin', { x: 300, y: 100, w: 90, h: 44 }, 1000, [150, 440, 234, 150]],
  [
    'below all the same, pushed up, where neither side has room',
    { x: 20, y: 400, w: 200, h: 44 },
    420,
    [200, 420, 20, 364],
  ],
  ['in the corner before the button is measured', undefined, 200, [150, 200, 16, 16]],
])('a menu stands %s', (_, anchor, contentHeight, [width, maxHeight, left, top]) => {
  const place = dropdownGeometry(400, 800, anchor, 150, contentHeight);
  expect(place).toEqual({ width, maxHeight: expect.closeTo(maxHeight ?? 0), left, top });
});

it('gives a recurring heading each of its runs', () => {
  const items = ['A', 'A', 'B', undefined, 'A'].map((group) => ({ group }));
  expect(items.map((_, index) => startsRun(items, index, 'group'))).toEqual([true, false, true, false, true]);
});
