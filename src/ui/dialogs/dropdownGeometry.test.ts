import { expect, it } from 'vitest';
import { dropdownGeometry } from './dropdownGeometry';
import { needsHeading } from './needsHeading';

it.each([
  [
    'above, if there is no room below',
    { x: 20, y: 700, w: 120, h: 44 },
    200,
    { width: 150, left: 20, bottom: 106 },
    440,
  ],
  ['inside the right margin', { x: 300, y: 100, w: 90, h: 44 }, 1000, { width: 150, left: 234, top: 150 }, 440],
  [
    'below, but moved up, if neither side has room',
    { x: 20, y: 400, w: 200, h: 44 },
    420,
    { width: 200, left: 20, top: 364 },
    420,
  ],
  ['in the corner before the button is measured', undefined, 200, { width: 150, left: 16, top: 16 }, 440],
])('a menu opens %s', (_, anchor, expectedHeight, frame, maxHeight) => {
  const place = dropdownGeometry(400, 800, anchor, 150, expectedHeight);
  expect(place).toEqual({ ...frame, maxHeight: expect.closeTo(maxHeight) });
});

it('repeats a heading for each run of its items', () => {
  const items = ['A', 'A', 'B', undefined, 'A'].map((group) => ({ group }));
  expect(items.map((_, index) => needsHeading(items, index, 'group'))).toEqual([true, false, true, false, true]);
});
