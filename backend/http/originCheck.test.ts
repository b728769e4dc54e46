import { expect, test } from 'vitest';
import { createOriginCheck } from './originCheck';

const PUBLIC = 'https://kinzo.example';

test.each([
  [undefined, 'kinzo.example', undefined, false],
  [PUBLIC, 'kinzo.example', 'http://127.0.0.1:4100', true],
  [PUBLIC, 'kinzo.example', PUBLIC, true],
  [`${PUBLIC}:8443`, 'kinzo.example', `${PUBLIC}:8443`, true],
  [PUBLIC, 'kinzo.example:8443', undefined, true],
  [PUBLIC, '127.0.0.1:4200', undefined, true],
  [PUBLIC, 'kinzo.example', 'https://other.example', false],
  [PUBLIC, 'kinzo.example.other.example', undefined, false],
])('public address %s, host %s, page %s: %s', (publicUrl, host, origin, isTaken) => {
  expect(createOriginCheck(publicUrl)({ host, origin })).toBe(isTaken);
});
