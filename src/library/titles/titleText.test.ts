import { expect, test } from 'vitest';
import { cardTitle, cardYearLine, firstAiredYear } from './titleText';

test('the year and title of a library card come from the best source', () => {
  expect(cardYearLine({ type: 'series', itemYear: 2014, firstAired: 2011 })).toBe('2014 · Series');
  expect(cardYearLine({ type: 'movie', metaYear: 1850, itemYear: 'n/a' })).toBe('Movie');
  expect(cardTitle({ metaTitle: '  ', itemTitle: ' Kept ' })).toBe(' Kept ');
  expect(cardTitle({ metaTitle: ' Known ', itemTitle: 'x' })).toBe('Known');
  expect(firstAiredYear([{ released: '2011-01-01' }, { released: '2009-12-31T23:30:00Z' }, {}])).toBe(2009);
  expect(firstAiredYear([])).toBeNull();
});
