import { expect, test } from 'vitest';
import { formatPlayerTime } from './times';

test.each([
  [-5, '0:00'],
  [Number.NaN, '0:00'],
  [59.9, '0:59'],
  [75, '1:15'],
  [3725, '1:02:05'],
])('%d seconds read %s', (seconds, text) => {
  expect(formatPlayerTime(seconds)).toBe(text);
});
