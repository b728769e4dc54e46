import { expect, test } from 'vitest';
import { clearRewatchIntent, consumeRewatchIntent, setRewatchIntent } from './rewatchIntent';
import { trackingIdFor } from './trackingId';

test.each([
  ['tt1234567', 'tt7654321', { imdbId: 'tt1234567', source: 'route', needsLookup: false }],
  ['kitsu:1', 'tt7654321', { imdbId: 'tt7654321', source: 'meta', needsLookup: false }],
  ['tt123', undefined, { imdbId: null, source: null, needsLookup: true }],
  [undefined, undefined, { imdbId: null, source: null, needsLookup: false }],
])('the tracking id of %s with the meta id %s', (routeId, metaId, choice) => {
  expect(trackingIdFor(routeId, metaId)).toEqual(choice);
});

test('a rewatch counts for half an hour, once', () => {
  setRewatchIntent('tt1', null, null, 0);
  expect(consumeRewatchIntent('tt1', undefined, undefined, 1_800_001)).toBe(false);
  setRewatchIntent('tt1', null, null, 0);
  expect(consumeRewatchIntent('tt1', undefined, undefined, 1_800_000)).toBe(true);
  expect(consumeRewatchIntent('tt1', undefined, undefined, 1_800_000)).toBe(false);
});

test('another playback or a start from the beginning ends the intent; one without an id does not', () => {
  setRewatchIntent('tt1', 1, 2);
  expect(consumeRewatchIntent('tt1', 1, 3)).toBe(false);
  expect(consumeRewatchIntent('tt1', 1, 2)).toBe(false);
  setRewatchIntent('tt1', 1, 2);
  clearRewatchIntent();
  expect(consumeRewatchIntent('tt1', 1, 2)).toBe(false);
  setRewatchIntent('tt1', 1, 2);
  expect(consumeRewatchIntent('', 1, 2)).toBe(false);
  expect(consumeRewatchIntent('tt1', 1, 2)).toBe(true);
});
