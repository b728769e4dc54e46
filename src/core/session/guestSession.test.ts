import { expect, test } from 'vitest';
import { createStorage } from '#/core/storage';
import { createMemoryStore } from '#/platform/storage/store';
import { createGuestSession } from './guestSession';

test.each([
  ['the default add-ons', 'installedAddons', [{ id: 'a', manifest: { id: 'a', seededAs: 'a' } }], false],
  ['an add-on of their own', 'installedAddons', [{ id: 'b', manifest: { id: 'b' } }], true],
  ['a saved title', 'library_guest/7', [{ imdbId: 'tt1' }], true],
  ['a film in progress', 'history_guest/7', [{ imdbId: 'tt1' }], true],
  ['a media server', 'settings_guest', { mediaServers: [{ id: 's' }] }, true],
  ['settings', 'settings_guest', { autoPlay: true }, false],
])('whether signing in would delete data of a guest with %s', (_, key, value, expected) => {
  const storage = createStorage(createMemoryStore());
  storage.setJSON(key, value);
  expect(createGuestSession(storage).hasGathered()).toBe(expected);
});
