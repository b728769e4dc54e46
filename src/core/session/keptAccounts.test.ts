import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createApiClient } from '#/core/requests/apiClient';
import { createStorage } from '#/core/storage';
import type { HttpFunction } from '#/platform/http';
import { createMemorySecureStore } from '#/platform/storage/secureStore';
import { createMemoryStore } from '#/platform/storage/store';
import { startTestBackend } from '../../../backend/testBackend';
import { directHttp } from '../../../tests/support/directHttp';
import { createTestReach } from '../../../tests/support/testReach';
import { createAuthService } from './authService';
import { createAuthStore } from './authStore';
import { hasGuestKidLimits } from './endedKidSession';
import { createKeptAccounts } from './keptAccounts';
import { createTokenStore } from './tokenStore';

/** As others reach the friends' backend. */
const PUBLIC = 'https://friends.example';
const [own, friends] = [await startTestBackend(), await startTestBackend({ publicUrl: PUBLIC })];
/** Passes on to the friends' backend whatever it is asked, and reads the answers. */
const STRANGER = 'https://stranger.example';
/** Its proxy leads on to the public address, which drops what was sent. */
const WITHOUT_TLS = PUBLIC.replace('https:', 'http:');
const http: HttpFunction = ({ url, ...request }) => {
  const address = [PUBLIC, STRANGER, WITHOUT_TLS].reduce((path, one) => path.replace(one, friends.address), url);
  return directHttp(url.startsWith(WITHOUT_TLS) ? { url: address } : { ...request, url: address });
};

const PATIENCE = { timeout: 20_000 };
const ends: (() => void)[] = [];
beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));
afterEach(() => {
  for (const end of ends.splice(0)) end();
  vi.restoreAllMocks();
});

/** A browser in which Kinzo is started again and again. */
function createBrowser() {
  const storage = createStorage(createMemoryStore());
  const secureStore = createMemorySecureStore();

  async function start(baseURL: string) {
    for (const end of ends.splice(0)) end();
    const kept = createKeptAccounts(storage, secureStore, baseURL);
    await kept.takeUp();
    const parts = { storage, baseURL, http };
    const tokens = createTokenStore({ ...parts, secureStore });
    const api = createApiClient({ ...parts, tokens, reportFailure: () => {}, onProfileGone: () => {} });
    const restore = async () => (await tokens.tryRefreshToken()) !== null;
    const network = createTestReach();
    let restarts = 0;
    const { store, connect } = createAuthStore({
      auth: createAuthService({ api, tokens, storage, restore }),
      storage,
      startForegroundRefresh: () => () => {},
      onNetworkReturn: network.onNetworkReturn,
      ...network.services,
      // However slow the machine is, the answer is waited for.
      clock: { ...network.services.clock, after: () => () => {} },
      wipeMediaServerSecrets: async () => {},
      restart: () =>
        kept.restart(() => {
          restarts += 1;
        }),
    });
    ends.push(connect());
    await vi.waitFor(() => expect(store.getState().isLoading && restarts === 0).toBe(false), PATIENCE);
    return { ...store.getState(), kept: kept.list(), wasRestarted: restarts > 0 };
  }
  return {
    storage,
    secureStore,
    /** Until it no longer starts itself anew. */
    async start(baseURL: string) {
      const first = await start(baseURL);
      return first.wasRestarted ? start(baseURL) : first;
    },
  };
}

test("all that is a user's stays while Kinzo is started with another backend, which is told no secret", async () => {
  const { storage, start } = createBrowser();
  const [ann, ben] = [await own.client.createAccount(), await friends.client.createAccount()];
  const library = () => [storage.getItem('library_p1'), storage.getItem('library_guest')];
  await (await start(own.address)).login(ann);
  storage.setItem('library_p1', 'of ann');
  storage.setItem('activeProfileIsKid', 'true');

  await friends.client.reset();
  const there = await start(friends.address);
  expect([there.user, there.kept]).toEqual([null, [{ email: ann.email, backend: own.address, isHere: true }]]);
  expect((await friends.client.requests()).map(({ path }) => path)).toEqual(['/auth/session']);
  there.continueWithoutAccount();
  storage.setItem('library_guest', 'of a guest');
  expect([...library(), hasGuestKidLimits(storage)]).toEqual([null, 'of a guest', true]);

  const back = await start(own.address);
  expect([back.user?.email, back.kept, hasGuestKidLimits(storage)]).toEqual([ann.email, [], false]);
  expect([...library(), storage.getItem('activeProfileIsKid')]).toEqual(['of ann', null, 'true']);

  const again = await start(friends.address);
  expect([again.isGuest, ...library()]).toEqual([true, null, 'of a guest']);
  await again.login(ben);
  for (const { address, email } of [
    { ...own, ...ann },
    { ...friends, ...ben },
  ]) {
    expect((await start(address)).user?.email).toBe(email);
  }
});

const [ownElsewhere, nowhere] = [own.address.replace('127.0.0.1', 'localhost'), 'http://127.0.0.1:1'];

test.each([
  ['at another address', ownElsewhere, ownElsewhere],
  ['that can’t be reached', nowhere, own.address],
])('a backend %s signs nobody out', async (_what, address, backendAfterwards) => {
  const { storage, start } = createBrowser();
  const ann = await own.client.createAccount();
  await (await start(own.address)).login(ann);
  expect((await start(address)).user?.email).toBe(ann.email);
  expect(storage.getItem('kinzo.sessionBackend')).toBe(backendAfterwards);
  expect((await start(own.address)).user?.email).toBe(ann.email);
});

test('a session goes on at its backend’s public address, and a stranger in between gets no token', async () => {
  const { start } = createBrowser();
  const ben = await friends.client.createAccount();
  await (await start(friends.address)).login(ben);
  expect((await start(PUBLIC)).user?.email).toBe(ben.email);
  expect((await start(WITHOUT_TLS)).user?.email).toBe(ben.email);
  await friends.client.reset();
  expect(await start(STRANGER)).toMatchObject({ user: null, kept: [{ email: ben.email, backend: PUBLIC }] });
  expect((await friends.client.requests()).map(({ path }) => path)).toEqual(['/auth/session']);
  expect((await start(PUBLIC)).user?.email).toBe(ben.email);
});

test('who can’t be put aside stays, and Kinzo does not start for ever', async () => {
  const { secureStore, start } = createBrowser();
  const ann = await own.client.createAccount();
  await (await start(own.address)).login(ann);
  const refusal = vi.spyOn(secureStore, 'set').mockRejectedValue(new Error('Refused'));
  expect(await start(friends.address)).toMatchObject({ user: { email: ann.email }, wasRestarted: false });
  refusal.mockRestore();
  expect((await start(friends.address)).user).toBe(null);
  expect((await start(own.address)).user?.email).toBe(ann.email);
});

test("what was kept is there again, also when this computer's own backend has another port meanwhile", async () => {
  const { start } = createBrowser();
  const [ann, ben] = [await own.client.createAccount(), await friends.client.createAccount()];
  await (await start(own.address)).login(ann);
  await (await start(friends.address)).login(ben);
  expect((await start(ownElsewhere)).user?.email).toBe(ann.email);
});

test('a session of an earlier version, which does not say whose it is, stays for this computer’s own backend', async () => {
  const { storage, start } = createBrowser();
  const [ann, ben] = [await own.client.createAccount(), await friends.client.createAccount()];
  const sessionOf = async (address: string, account: typeof ann) => {
    await (await start(address)).login(account);
    storage.removeItem('kinzo.sessionBackend');
  };
  await sessionOf(own.address, ann);
  await start(PUBLIC);
  await vi.waitFor(() => expect(storage.getItem('kinzo.sessionUnknownTo')).toBe(PUBLIC), PATIENCE);
  expect(await start(PUBLIC)).toMatchObject({ user: null, kept: [{ email: ann.email, isHere: true }] });
  expect((await start(own.address)).user?.email).toBe(ann.email);
  await sessionOf(PUBLIC, ben);
  expect((await start(PUBLIC)).user?.email).toBe(ben.email);
});

test('changes that wait for their user’s next sign-in are not mixed with what a guest has', async () => {
  const { storage, start } = createBrowser();
  const ann = await own.client.createAccount();
  await (await start(own.address)).login(ann);
  (await start(friends.address)).continueWithoutAccount();
  expect((await start(own.address)).user?.email).toBe(ann.email);
  storage.setItem('pending_history_p1', 'of ann');
  await own.client.endSessions(ann.email);
  await start(own.address);
  await vi.waitFor(() => expect(storage.getItem('user')).toBe(null), PATIENCE);
  await (await start(own.address)).login(ann);
  expect(storage.getItem('pending_history_p1')).toBe('of ann');
});
