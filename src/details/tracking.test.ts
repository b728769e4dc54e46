import { expect, test } from 'vitest';
import { trackingIdFor } from './trackingId';

test.each([
  ['tt1234567', 'tt7654321', { imdbId: 'tt1234567', needsLookup: false }],
  ['kitsu:1', 'tt7654321', { imdbId: 'tt7654321', needsLookup: false }],
  ['tt123', undefined, { imdbId: null, needsLookup: true }],
  [undefined, undefined, { imdbId: null, needsLookup: false }],
])('the tracking id of %s with the meta id %s', (routeId, metaId, choice) => {
  expect(trackingIdFor(routeId, metaId)).toEqual(choice);
});
