/*
 * Drives the theme store through a fake backend whose requests stay pending until a test answers
 * them, so responses can arrive in any order. The store reads the scope and the cache when it is
 * created, so storage has to be filled before `startTheme`. Requests are then answered by their
 * index in `sent`, which is the order they went out.
 */
import { beforeEach, expect, test } from 'vitest';
import { storage } from '#/core/storage';
import { readCachedResolvedTheme, themeCacheKey } from './themeCache';
import { createThemeStore, type ThemeRequest } from './themeStore';

interface Sent {
  profileId: string;
  themeId: string | undefined;
  signal: AbortSignal;
  respond(revision: unknown, themeId: string, more?: { profileId?: string; catalogVersion?: unknown }): void;
  fail(): void;
}

/** A fake backend whose responses the test triggers. */
function startTheme() {
  const sent: Sent[] = [];
  const request: ThemeRequest = (profileId, themeId, signal) =>
    new Promise((resolve, reject) => {
      // Rejecting on abort ends the pending change instead of leaving it hanging. A promise
      // settles only once, so a later `respond` has no effect.
      signal.addEventListener('abort', () => reject(new Error('canceled')));
      sent.push({
        profileId,
        themeId,
        signal,
        respond: (revision, id, { profileId: from = profileId, catalogVersion = 2 } = {}) =>
          resolve({ profileId: from, theme: { catalogVersion, revision, themeId: id, effectiveThemeId: id } }),
        fail: () => reject(new Error('offline')),
      });
    });
  const { store, connect } = createThemeStore(request);
  return { store, connect, sent, shown: () => store.getState().theme.effectiveThemeId };
}

/**
 * The timer fires after the promise callbacks already queued, so the store has handled the
 * response by then. Refreshes need this because they return no promise to await.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve));
const ada = { userId: 'ada', profileId: 'p1' };

beforeEach(() => {
  storage.clear();
  storage.setJSON('user', { id: 'ada' });
  storage.setItem('activeProfileId', 'p1');
});

function cache(themeId: string, revision: number, profileId = 'p1') {
  const record = { userId: 'ada', profileId, themeId, effectiveThemeId: themeId, revision, catalogVersion: 2 };
  storage.setJSON(themeCacheKey({ userId: 'ada', profileId }), record);
}

test('the cached theme is there at once, and an older response does not replace it', async () => {
  cache('ember', 3);
  const { connect, sent, shown } = startTheme();
  expect(shown()).toBe('ember');
  connect();
  // The cached revision 3 was handed to the guard at creation, so revision 2 is refused and
  // neither the screen nor the cache changes.
  sent[0]?.respond(2, 'grove');
  await settled();
  expect(shown()).toBe('ember');
  expect(readCachedResolvedTheme(ada)?.revision).toBe(3);
});

test('the newest revision wins, whichever response arrives first; with equal revisions, the later request', async () => {
  const { store, connect, sent, shown } = startTheme();
  connect();
  // The request goes out before the call returns, so `sent[1]` exists at once, after the refresh
  // that `connect` sent as `sent[0]`.
  const change = store.getState().setThemeId('grove');
  expect(sent[1]?.themeId).toBe('grove');
  expect(shown()).toBe('nimbo');
  sent[1]?.respond(5, 'grove');
  await change;
  expect(shown()).toBe('grove');
  sent[0]?.respond(4, 'ember');
  await settled();
  expect(shown()).toBe('grove');

  store.getState().refreshTheme();
  store.getState().refreshTheme();
  // These two refreshes have sequences 3 and 4. Once 4 has applied revision 6, sequence 3 with the
  // same revision is dropped.
  sent[3]?.respond(6, 'prism');
  await settled();
  sent[2]?.respond(6, 'aurora');
  await settled();
  expect(shown()).toBe('prism');
  expect(readCachedResolvedTheme(ada)).toMatchObject({ themeId: 'prism', revision: 6 });
});

test('another profile shows its own theme at once and ignores a response for the first', async () => {
  cache('blossom', 1, 'p2');
  const { store, connect, sent, shown } = startTheme();
  connect();
  const change = store.getState().setThemeId('ember');
  // The storage listener starts a refresh, which first shows the cached theme of `p2` and aborts
  // the open requests, then sends `sent[2]`.
  storage.setItem('activeProfileId', 'p2');
  expect(shown()).toBe('blossom');
  expect(sent[1]?.signal.aborted).toBe(true);
  await expect(change).rejects.toThrow();
  expect(sent[2]?.profileId).toBe('p2');

  storage.setItem('guestMode', '1');
  expect(shown()).toBe('nimbo');
  await expect(store.getState().setThemeId('ember')).rejects.toThrow('Sign in and select a profile to change themes.');
  expect(sent).toHaveLength(3);
});

test('an invalid response is rejected with a message; unknown themes become the default', async () => {
  const { store, sent, shown } = startTheme();
  const { setThemeId } = store.getState();
  const wrong: Parameters<Sent['respond']>[] = [
    [1, 'ember', { catalogVersion: '2' }],
    [1.5, 'ember'],
    [-1, 'ember'],
    [1, 'ember', { profileId: 'p2' }],
  ];
  // A rejected response leaves the guard untouched, so revision 1 can still apply after the loop.
  for (const response of wrong) {
    const change = setThemeId('ember');
    sent.at(-1)?.respond(...response);
    await expect(change).rejects.toThrow('The theme response could not be verified. Please try again.');
  }
  const change = setThemeId('ember');
  sent.at(-1)?.respond(1, 'sepia');
  await change;
  expect(shown()).toBe('nimbo');
  // The default theme was showing before too, so only the revision, up from 0, proves that the
  // response applied.
  expect(store.getState().theme.revision).toBe(1);
});
