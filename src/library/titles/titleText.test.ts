import { expect, test } from 'vitest';
import { cardTitle, cardYearLine, firstAiredYear, titleInitials } from './titleText';

test('the year and title of a library card come from the best source', () => {
  expect(cardYearLine({ type: 'series', itemYear: 2014, firstAired: 2011 })).toBe('2014 · Series');
  expect(cardYearLine({ type: 'movie', metaYear: 1850, itemYear: 'n/a' })).toBe('Movie');
  expect(cardTitle({ metaTitle: '  ', itemTitle: ' Kept ' })).toBe(' Kept ');
  expect(cardTitle({ metaTitle: ' Known ', itemTitle: 'x' })).toBe('Known');
  expect(firstAiredYear([{ released: '2011-01-01' }, { released: '2009-12-31T23:30:00Z' }, {}])).toBe(2009);
  expect(firstAiredYear([])).toBeNull();
});

test('initials skip small words while others are left', () => {
  const titles = ['Night Harbour', 'The Garden', 'Cat-Dog: The Return', 'The A', '24', '!!!'];
  expect(titles.map(titleInitials)).toEqual(['NH', 'GA', 'CR', 'TA', '24', '?']);
});
