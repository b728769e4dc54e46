import { expect, test } from 'vitest';
import { formatPersonDate, formatPersonLifeLine, initialsOf, knownForTitles } from './personFormat';

test.each([
  ['1975-05-12T10:00:00Z', '12 May 1975'],
  ['1975-5', 'May 1975'],
  ['1975-13-01', '1975'],
  ['1975-02-40', 'Feb 1975'],
  ['May 1975', null],
])('the day %s reads %s', (text, shown) => expect(formatPersonDate(text)).toBe(shown));

test.each([
  ['1901', '1980-03', ' Oslo ', 'Born 1901 in Oslo · Died Mar 1980'],
  [null, null, 'Oslo', 'From Oslo'],
  [null, null, ' ', null],
])('the life line of %s, %s, %s', (born, died, place, line) =>
  expect(formatPersonLifeLine(born, died, place)).toBe(line),
);

test('initials are those of the first and the last word', () => {
  expect([' cher ', 'Ana de Silva', ' '].map(initialsOf)).toEqual(['C', 'AS', '']);
});

test('a person is known for each title once, and only for titles that have a page', () => {
  const credits = ['tt1', 'tmdb:2', 'tt1'].map((imdbId) => ({
    imdbId,
    type: 'movie',
    title: 'A',
    year: 2001,
    rating: { value: 7.5 },
  }));
  expect(knownForTitles(credits)).toEqual([
    { id: 'tt1', type: 'movie', name: 'A', year: 2001, releaseInfo: '2001', imdbRating: '7.5' },
  ]);
});
