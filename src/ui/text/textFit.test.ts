/*
 * Covers the pure functions behind text fitting and keyboard padding, without rendering anything.
 * Layout lines are plain objects with a `text` field, the only part that `textFitProblems` reads.
 */
import { createElement } from 'react';
import { expect, test } from 'vitest';
import { fitLabelNextScale } from './fitLabelScale';
import { keyboardOverlap } from './keyboardOverlap';
import { plainText, textFitProblems } from './textFit';

test.each([
  ['a space at the end of a line', ['Continue ', 'watching'], []],
  ['a word broken in the middle', ['Con', 'tinue'], ['midword']],
  ['a hyphen at the end of a line', ['Sci-', 'Fi'], []],
  ['a number broken in the middle', ['20', '26'], ['midword']],
  ['a script without spaces', ['映画', '館'], []],
  ['a Cyrillic word, after a line without text', ['', 'филь', 'мы'], ['midword']],
])('%s', (_case, lines, problems) => {
  expect(
    textFitProblems(
      lines.join(''),
      lines.map((text) => ({ text })),
    ),
  ).toEqual(problems);
});

test('text is cut off only when the lines are used up and hold less than all of it', () => {
  // Without spaces these lines hold 11 characters. The longer title has 20, so it is cut off at
  // two lines, while "All new films" also has 11 and fits despite the trailing space.
  const lines = [{ text: 'All new ' }, { text: 'films ' }];
  expect(textFitProblems('All new films and series', lines, 2)).toEqual(['truncated']);
  expect(textFitProblems('All new films', lines, 2)).toEqual([]);
  expect(textFitProblems('All new films and series', lines, 3)).toEqual([]);
  // A limit of 0 means no limit.
  expect(textFitProblems('All new films and series', lines, 0)).toEqual([]);
});

test('the text of a label is what it shows', () => {
  // Two children reach the element as an array, so this covers nesting, numbers and the skipped
  // null and false.
  const bold = createElement('b', null, ' of ', 3);
  expect(plainText(['Part ', 2, bold, null, false])).toBe('Part 2 of 3');
});

test('the font shrinks in five steps, and only while a word breaks', () => {
  const scales = [1];
  // Seven rounds, two more than needed, show that the scale stays at 0.7.
  for (let step = 0; step < 7; step++) scales.push(fitLabelNextScale(scales.at(-1) ?? 1, true));
  expect(scales).toEqual([1, 0.94, 0.88, 0.82, 0.76, 0.7, 0.7, 0.7]);
  expect(fitLabelNextScale(0.88, false)).toBe(0.88);
});

// 500 + 220.4 - 600 = 120.4 gives 120, and 120.5 rounds up to 121.
test.each([
  [400, 100, 600, 0],
  [500, 220.4, 600, 120],
  [500, 220.5, 600, 121],
  [500, Number.NaN, 600, 0],
])('a view at %f, %f high, over a keyboard at %f is covered by %i', (top, height, keyboard, overlap) => {
  expect(keyboardOverlap(top, height, keyboard)).toBe(overlap);
});
