import { expect, test } from 'vitest';
import { seasonAt } from './appInfo';

test.each([
  ['2025-11-30T23:59:00Z', undefined],
  ['2025-12-01T00:00:00Z', 'winter-2025'],
  ['2026-01-06T23:59:00Z', 'winter-2025'],
  ['2026-01-07T00:00:00Z', undefined],
])('at %s the season is %s', (time, id) => {
  expect(seasonAt(Date.parse(time))?.id).toBe(id);
});
