/*
 * Runs stored home row lists through the functions that normalise, hide, move and label rows. The
 * fixture holds one list of available rows, and each stored list is converted against it, so the
 * expected arrays show which ids survive and in which order. The later cases chain the functions
 * the way a toggle needs: hidden ids are normalised first, then toggled, then filtered out.
 */
import { expect, test } from 'vitest';
import {
  homeRowLabel,
  moveHomeRow,
  normalizeHiddenHomeRows,
  normalizeHomeRowOrder,
  toggleHiddenHomeRow,
  visibleHomeRows,
} from './homeRowOrder';

/**
 * This id uses the second entry of `CINEMETA_ADDON_IDS`, so resolving `topMovies` must go past the
 * first candidate.
 */
const topMovies = 'catalog:com.stremio.cinemeta:movie:imdbRating';
const series = 'catalog:com.stremio.cinemeta:series:top';
const available = ['continue', series, topMovies, 'catalog:new:movie:x'];

test('a stored order is converted to the current rows, and new rows come last', () => {
  const stored = ['topMovies', 'continue', 7, '', 'topMovies', 'catalog:gone:movie:x'];
  expect(normalizeHomeRowOrder(stored)).toEqual(['topMovies', 'continue', 'catalog:gone:movie:x']);
  expect(normalizeHomeRowOrder(stored, available)).toEqual([topMovies, 'continue', series, 'catalog:new:movie:x']);
  expect(normalizeHomeRowOrder(stored, ['continue'])).toEqual(['continue']);
  expect(visibleHomeRows(stored, ['popularSeries'], available)).toEqual([topMovies, 'continue', 'catalog:new:movie:x']);
});

test('a row that was hidden under an old id can be shown again', () => {
  const hidden = normalizeHiddenHomeRows(['popularSeries', 'gone'], available);
  // Unlike the order, the hidden list keeps ids that match no available row.
  expect(hidden).toEqual([series, 'gone']);
  expect(visibleHomeRows([], toggleHiddenHomeRow(hidden, series), available)).toContain(series);
});

test('rows move by one place and stay within the list', () => {
  expect(moveHomeRow(['a', 'b', 'c'], 'b', -1)).toEqual(['b', 'a', 'c']);
  expect(moveHomeRow(['a', 'b'], 'a', -1)).toEqual(['a', 'b']);
  expect(moveHomeRow(['a', 'b'], 'b', 1)).toEqual(['a', 'b']);
  // For an unknown id the index is -1, and adding 1 would reach the first row, so the missing id
  // needs its own check.
  expect(moveHomeRow(['a', 'b'], 'x', 1)).toEqual(['a', 'b']);
  expect(toggleHiddenHomeRow(toggleHiddenHomeRow(['a'], 'b'), 'b')).toEqual(['a']);
  expect([homeRowLabel('x', { x: 'Mine' }), homeRowLabel('continue', {}), homeRowLabel('y', {})]).toEqual([
    'Mine',
    'Continue Watching',
    'Catalog',
  ]);
});
