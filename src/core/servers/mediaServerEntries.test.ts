import { expect, test } from 'vitest';
import { sanitizeMediaServerEntries, serverDisplayNames } from './mediaServerEntries';
import type { MediaServerEntry } from './mediaServerTypes';
import { addSecretBases, isSecretUrl, registerSecretBases } from './secretBases';

const entry = (id: string, more: object = {}) => ({
  id,
  type: 'jellyfin',
  name: 'Home',
  address: 'http://10.0.0.5:8096',
  serverId: 's',
  userName: 'jo',
  ...more,
});

test('incomplete and duplicate entries are left out, and eight remain at most', () => {
  const odd = entry('a', { enabled: true, hiddenViews: ['x', 'x', '', 7], userId: ' u ', other: 1 });
  const given = [odd, entry('a'), entry('b', { name: ' ' }), null, ...'cdefghijk'].map((value) =>
    typeof value === 'string' ? entry(value) : value,
  );
  const entries = sanitizeMediaServerEntries(given);
  expect(entries.map(({ id }) => id).join('')).toBe('acdefghi');
  expect(entries[0]).toEqual(entry('a', { hiddenViews: ['x'], userId: 'u' }));
  expect(sanitizeMediaServerEntries('x')).toEqual([]);
});

test.each([
  [
    [entry('a'), entry('b', { name: 'Cabin' })],
    ['Home', 'Cabin'],
  ],
  [
    [entry('a'), entry('b', { name: ' home', type: 'emby' })],
    ['Home (Jellyfin)', ' home (Emby)'],
  ],
  [
    [entry('a'), entry('b', { address: 'http://NAS:1/x' })],
    ['Home (10.0.0.5:8096)', 'Home (nas:1)'],
  ],
])('servers with the same name get unique names', (entries, expected) => {
  expect([...serverDisplayNames(entries as MediaServerEntry[]).values()]).toEqual(expected);
});

test('URLs under a linked server are secret, those with a longer port or of an unlinked server are not', () => {
  addSecretBases(['http://streaming:1']);
  registerSecretBases(['http://unlinked:1']);
  registerSecretBases(['http://192.168.1.20:8096/', undefined]);
  const base = 'http://192.168.1.20:8096';
  expect(
    [base, `${base.toUpperCase()}/Videos/1`, `${base}?x`, `${base}0/x`, 'http://unlinked:1', ''].map(isSecretUrl),
  ).toEqual([true, true, true, false, false, false]);
  expect(isSecretUrl('http://streaming:1/film')).toBe(true);
});
