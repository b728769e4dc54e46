import { expect, test } from 'vitest';
import { backdropCardLine, progressSubline, releaseYearText } from './cardText';

test.each([
  ['2019–2023', '2019'],
  ['2019-', '2019'],
  [' 2005', '2005'],
  ['12345', '12345'],
  ['1850', '1850'],
  ['Not linked to a title', 'Not linked to a title'],
  [undefined, ''],
])('released %s', (release, shown) => {
  expect(releaseYearText(release)).toBe(shown);
});

test.each([
  [{ runtimeSeconds: 3000, positionSeconds: 480 }, '42m left'],
  [{ runtimeSeconds: 7200, progress: 25 }, '1h 30m left'],
  [{ runtimeSeconds: 3600, progress: 0 }, '1h left'],
  [{ runtimeSeconds: 3600, positionSeconds: 3599 }, '1m left'],
  [{ runtimeSeconds: 3600, positionSeconds: 5000 }, '1m left'],
  [{ runtimeSeconds: 3600 }, null],
  [{ progress: 37.4 }, '37% watched'],
  [{ progress: 99.6 }, '99% watched'],
  [{ progress: 0.3 }, '1% watched'],
  [{ progress: 0 }, null],
  [{}, null],
])('progress %j', (info, shown) => {
  expect(progressSubline(info)).toBe(shown);
});

test.each([
  [{ type: 'series', season: 1, episode: 2, subline: '42m left' }, 'S1 E2 · 42m left'],
  [{ type: 'series', season: 0, episode: 0, isNextUp: true, subline: 'x' }, 'S0 E0 · Ready to watch'],
  [{ type: 'series', season: 1 }, null],
  [{ type: 'movie', year: 2019 }, '2019'],
  [{ type: 'movie', year: 0, season: 1, episode: 2 }, null],
])('the line of %j', (info, shown) => {
  expect(backdropCardLine(info)).toBe(shown);
});
