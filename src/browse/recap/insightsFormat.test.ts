import { expect, test } from 'vitest';
import {
  bestDay,
  calendarWeeks,
  detailsTypeOf,
  deviceShares,
  formatDuration,
  heatLevel,
  primeTimeSentence,
  rhythmCellLabel,
  trendSentence,
} from './insightsFormat';

test('durations round to minutes, and a heat level includes its upper bound', () => {
  expect([-5, 29, 90, 3570, 5400].map(formatDuration)).toEqual(['0m', '0m', '2m', '1h', '1h 30m']);
  expect([0, 1, 25, 26, 75, 76].map((value) => heatLevel(value, 100))).toEqual([0, 1, 1, 2, 3, 4]);
});

test('days are placed under their weekdays, and the first of equal days is the best', () => {
  const days = Array.from({ length: 31 }, (_, at) => ({
    date: `2026-01-${String(at + 1).padStart(2, '0')}`,
    seconds: at > 3 ? 60 : 0,
  }));
  const weeks = calendarWeeks(days);
  expect(weeks.map((week) => week.findIndex(Boolean))).toEqual([3, 0, 0, 0, 0]);
  expect([weeks[0]?.[3]?.label, weeks[1]?.[0]?.label, weeks[4]?.[6]]).toEqual([
    'Thu 1 Jan: nothing watched',
    'Mon 5 Jan: 1m',
    undefined,
  ]);
  expect(bestDay(days)?.date).toBe('2026-01-05');
});

test.each([
  [105, 100, 'month', '5% more than last month.'],
  [104, 100, 'year', 'About the same as last year.'],
  [0, 100, 'year', '100% less than last year.'],
  [50, 0, 'month', null],
])('%i against %i seconds in a %s: %s', (current, previous, range, sentence) => {
  expect(trendSentence(current, previous, range)).toBe(sentence);
});

test('the last block of a day ends at 24:00', () => {
  expect(primeTimeSentence({ weekday: 4, block: 7 })).toBe('Your prime time: Friday evenings, 21:00 to 24:00');
  expect(primeTimeSentence({ weekday: 4, block: 8 })).toBeNull();
  expect(rhythmCellLabel(6, 7, 3900)).toBe('Sun 21:00 to 24:00: 1h 5m');
});

test.each([
  [
    [1, 1, 1],
    [34, 33, 33],
  ],
  [
    [1, 0, 2],
    [33, 67],
  ],
  [[0], []],
])('the seconds %j are the shares %j', (seconds, shares) => {
  expect(deviceShares(seconds.map((one) => ({ kind: 'console', seconds: one })))).toEqual(
    shares.map((pct) => ({ kind: 'other', pct })),
  );
});

test.each([
  ['tt0111161', 'movie', 'movie'],
  ['tt0903747', 'show', 'series'],
  ['kitsu:7', 'anime', 'series'],
  ['news:1', 'tv', 'tv'],
  ['arena:1', 'sports', 'sports'],
  ['arena:2', '', 'series'],
])('the title %s of type "%s" opens as "%s"', (imdbId, type, opened) => {
  expect(detailsTypeOf({ imdbId, type })).toBe(opened);
});
