/*
 * Checks how playback times are formatted, and how a release date maps to a local day and to an
 * instant in time zones set through TZ.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { announcedTime, formatPlayerTime, isoTime, parseReleaseDate } from './times';

// Otherwise the zone of one case would carry over to the next.
afterEach(() => vi.unstubAllEnvs());

test.each([
  [-5, '0:00'],
  [Number.NaN, '0:00'],
  [59.9, '0:59'],
  [75, '1:15'],
  [3725, '1:02:05'],
])('%d seconds are formatted as %s', (seconds, text) => {
  expect(formatPlayerTime(seconds)).toBe(text);
});

// Exactly midnight UTC is read as a plain date, so New York keeps the 10th. 02:00 UTC is a real
// time, still the evening of the 9th there.
test.each([
  ['America/New_York', '2025-03-10T00:00:00.000Z', '2025-03-10'],
  ['America/New_York', '2025-03-10T02:00:00Z', '2025-03-09'],
  ['Pacific/Auckland', '2025-03-10', '2025-03-10'],
  ['Pacific/Auckland', '2025-03-10T12:00:00Z', '2025-03-11'],
  ['UTC', '2024-02-29', '2024-02-29'],
  ['UTC', '2025-02-29', undefined],
  ['UTC', '2025-13-01', undefined],
  ['UTC', '2025-03-10 12:00', undefined],
  ['UTC', 2025, undefined],
])('in %s the release %s is on %s', (zone, released, day) => {
  vi.stubEnv('TZ', zone);
  expect(parseReleaseDate(released)?.day).toBe(day);
});

// A plain date starts at local midnight or at midnight UTC, whichever is later: 07:00 UTC in Los
// Angeles, but 00:00 UTC in Auckland, where the day began at 11:00 UTC on the 9th.
test.each([
  ['America/Los_Angeles', '2025-03-10T00:00:00.000Z', '2025-03-10T07:00:00.000Z'],
  ['America/Los_Angeles', '2025-03-10T01:00:00Z', '2025-03-10T01:00:00.000Z'],
  ['Pacific/Auckland', '2025-03-10', '2025-03-10T00:00:00.000Z'],
])('in %s the release %s is out from %s', (zone, released, time) => {
  vi.stubEnv('TZ', zone);
  expect(isoTime(announcedTime(released)!)).toBe(time);
});
