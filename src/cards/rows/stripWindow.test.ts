import { expect, test } from 'vitest';
import { offsetAfterPage, type StripGeometry, stripLength, stripView } from './stripWindow';

// Shows three cards and part of the fourth.
const phone: StripGeometry = { count: 40, cardWidth: 100, gap: 10, edgePadding: 16, width: 360 };

test('only cards near the viewport are rendered, at any scroll offset', () => {
  expect(stripView(0, phone)).toEqual({ first: 0, end: 5, before: false, after: true });
  expect(stripView(1100, phone)).toEqual({ first: 8, end: 15, before: true, after: true });
  expect(stripView(stripLength(phone) - 360, phone)).toMatchObject({ end: 40, before: true, after: false });
  expect(stripView(0, { ...phone, count: 2 })).toEqual({ first: 0, end: 2, before: false, after: false });
  // All cards are visible; only the end padding is cut off.
  expect(stripView(0, { count: 5, cardWidth: 166, gap: 14, edgePadding: 213, width: 1280 }).after).toBe(false);
  // The list became shorter than the scroll offset.
  expect(stripView(4000, { ...phone, count: 1 })).toMatchObject({ first: 0, end: 1 });
  expect(stripView(0, { ...phone, count: 0 })).toMatchObject({ first: 0, end: 0 });
});

test('the arrows reach both ends, whole cards at a time', () => {
  const offsets = [0];
  while (stripView(offsets.at(-1) ?? 0, phone).after) offsets.push(offsetAfterPage(offsets.at(-1) ?? 0, 1, phone));
  expect(offsets.slice(0, 3)).toEqual([0, 330, 660]);
  expect(offsets.at(-1)).toBe(stripLength(phone) - 360);
  expect(offsetAfterPage(400, -1, phone)).toBe(110);
  expect(offsetAfterPage(200, -1, phone)).toBe(0);
});
