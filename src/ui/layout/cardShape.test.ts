import { expect, test } from 'vitest';
import { cardArtFor, fitForImage, gridColumnsFor, type PosterShape, rowCardShape, rowCardSize } from './cardShape';

const titles = (...shapes: unknown[]) => shapes.map((posterShape) => ({ posterShape }));

test.each([
  [null, 'poster'],
  [titles(undefined, 'round', 3), 'poster'],
  [titles(undefined, undefined, ' Landscape ', undefined), 'landscape'],
  [titles('landscape', 'landscape', 'poster'), 'landscape'],
  [titles('landscape', 'landscape', 'poster', 'poster'), 'poster'],
  [titles('landscape', 'landscape', 'square', 'square'), 'poster'],
  [[null, ...titles('square')], 'square'],
] as const)('row %#: more than half of what is declared decides', (items, shape) => {
  expect(rowCardShape(items)).toBe(shape);
});

test('a landscape row shows landscape images if there are any', () => {
  const [poster, background] = ['p', 'b'];
  const art = (item: object) => cardArtFor(item, 'landscape');
  expect(art({ poster, background, posterShape: 'landscape' })).toEqual({ url: 'p', shape: 'landscape' });
  expect(art({ poster, background })).toEqual({ url: 'b', shape: 'landscape' });
  expect(art({ poster, background: '' })).toEqual({ url: 'p', shape: 'poster' });
  expect(art({ background, posterShape: 'landscape' })).toEqual({ url: 'b', shape: 'landscape' });
  expect(cardArtFor({ poster, background }, 'poster')).toEqual({ url: 'p', shape: 'poster' });
});

test.each<[PosterShape, number, number, string]>([
  ['poster', 600, 1000, 'cover'],
  ['poster', 1920, 1080, 'contain'],
  ['landscape', 1500, 1000, 'cover'],
  ['landscape', 1200, 900, 'contain'],
  ['square', 800, 1000, 'contain'],
  ['square', 1200, 1000, 'cover'],
  ['square', 0, 1000, 'fallback'],
  ['square', 800, Number.NaN, 'fallback'],
])('in a %s card a picture of %i x %i: %s', (shape, width, height, fit) => {
  expect(fitForImage(shape, width, height, 'fallback' as 'cover')).toBe(fit);
});

test('cards and columns follow the width of a poster', () => {
  const width = 334 / 3;
  expect(rowCardSize(width, 'poster')).toEqual({ width, height: 167 });
  expect(rowCardSize(width, 'landscape')).toEqual({ width: 167, height: 94 });
  expect(rowCardSize(width, 'square')).toEqual({ width: 134, height: 134 });
  expect([1, 3, 7].map((columns) => gridColumnsFor('landscape', columns))).toEqual([1, 2, 4]);
  expect([1, 3, 7].map((columns) => gridColumnsFor('square', columns))).toEqual([1, 2, 5]);
});
