/*
 * Checks the tracker rules that need neither a store nor requests: the label of a link, the steps
 * of approval polling, the grouping of list items into rows and the text of the catch-up offer.
 * Raw items pass through their converter before they are grouped, so the row test covers both
 * steps.
 */
import { expect, test } from 'vitest';
import { catchUpDescription, catchUpVisible, type TrackerCatchUpOffer } from './trackerCatchUp';
import { pindleToTrackerItem, projectTrackerRows, type RawTrackerItem, simklToTrackerItem } from './trackerItems';
import {
  browserConnectPollStep,
  isTrackerListed,
  TRACKERS,
  type TrackerStatus,
  trackerConnectionValue,
} from './trackerRegistry';

const { simkl, pindle } = TRACKERS;
const status = (more: Partial<TrackerStatus> = {}) => ({ configured: true, ...more }) as TrackerStatus;

// The error counts only while there is no status: "offline" gives "Could not check" for null, but
// "Not connected" for a status without a link. An unconfigured tracker is unavailable even if it
// says `connected`.
test.each<[TrackerStatus | null, string | null, string, boolean]>([
  [null, null, 'Not connected', false],
  [null, 'offline', 'Could not check', false],
  [status({ configured: false, connected: true }), null, 'Unavailable', false],
  [status(), 'offline', 'Not connected', true],
  [status({ connected: true, needsReauth: true }), null, 'Reconnect needed', true],
  [status({ connected: true }), null, 'Paused', true],
  [status({ connected: true, enabled: true }), null, 'Connected', true],
])('a tracker with %j (%s) is "%s"', (trackerStatus, error, value, isPindleListed) => {
  expect(trackerConnectionValue(trackerStatus, error)).toBe(value);
  // `simkl` is listed even without a status, `pindle` only once a status says that it is
  // configured.
  expect([isTrackerListed(simkl, trackerStatus), isTrackerListed(pindle, trackerStatus)]).toEqual([
    true,
    isPindleListed,
  ]);
});

test('polling for an approval ends after three minutes', () => {
  const after = (ms: number, trackerStatus: TrackerStatus | null) => browserConnectPollStep(0, ms, trackerStatus);
  // A finished link counts even after the limit. One that needs a new login does not, so polling
  // goes on until exactly 180,000 ms have passed.
  expect(after(200_000, status({ connected: true }))).toBe('connected');
  expect(after(179_999, status({ connected: true, needsReauth: true }))).toBe('wait');
  expect(after(180_000, null)).toBe('expired');
});

const rowsOf = (items: readonly RawTrackerItem[], inProgress: string[] = []) =>
  projectTrackerRows(items.map(simklToTrackerItem), simkl.statusRows, new Set(inProgress)).map(
    ({ title, items: inRow }) => `${title}: ${inRow.map(({ imdbId }) => imdbId).join(' ')}`,
  );

test('titles that fit no row are listed as "Other", before the dropped ones', () => {
  const item = (imdbId: string, simklStatus: string, more: Partial<RawTrackerItem> = {}): RawTrackerItem => ({
    imdbId,
    simklStatus,
    type: 'series',
    ...more,
  });
  // tt3 was watched after tt2, so it comes first. `listRow` overrules the status: "hold" moves tt6
  // out of Watching, and null sends tt7 to Other.
  const items = [
    item('tt1', 'dropped'),
    item('tt2', 'watching', { lastWatchedAt: '2026-01-01' }),
    item('tt3', 'watching', { lastWatchedAt: '2026-01-02' }),
    item('tt4', 'watching', { type: 'movie' }),
    item('tt5', 'plantowatch'),
    item('tt6', 'watching', { listRow: 'hold' }),
    item('tt7', 'completed', { listRow: null }),
  ];
  const planned = ['Plan to watch: tt5', 'On hold: tt6'];
  expect(rowsOf(items)).toEqual(['Watching: tt3 tt2', ...planned, 'Other: tt4 tt7', 'Dropped: tt1']);
  // Titles in progress leave Watching and Other, but tt5 keeps its place in Plan to watch.
  expect(rowsOf(items, ['tt3', 'tt5', 'tt7'])).toEqual(['Watching: tt2', ...planned, 'Other: tt4', 'Dropped: tt1']);
});

test('invalid fields from Pindle are replaced by defaults', () => {
  const raw = { type: 'movie', watched: 'yes', pindleId: '12' } as unknown as RawTrackerItem;
  expect(pindleToTrackerItem(raw)).toMatchObject({ watched: false, trackerItemId: null, status: '', imdbId: null });
});

// An empty text stands for a hidden offer. Held shows alone do not make it visible, they only add
// a sentence to it.
test.each<[Partial<TrackerCatchUpOffer>, string]>([
  [{ available: false, episodes: 5 }, ''],
  [{ heldShows: 3 }, ''],
  [{ movies: 0.5 }, ''],
  [{ episodes: 1 }, '1 watched episode is only in Kinzo. Send it to Simkl.'],
  [{ episodes: 3, movies: 1 }, '3 watched episodes and 1 movie are only in Kinzo. Send them to Simkl.'],
  [
    { episodes: 2, movies: 2, watchlist: 5, heldShows: 1 },
    '2 watched episodes, 2 movies and 5 titles on your watchlist are only in Kinzo. Send them to Simkl. 1 anime show is skipped until its episode numbers are confirmed.',
  ],
])('the text of the offer %j', (offer, text) => {
  const whole = { available: true, ...offer };
  expect(catchUpVisible(whole) ? catchUpDescription('Simkl', whole) : '').toBe(text);
});
