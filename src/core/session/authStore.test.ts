import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createApiClient } from '#/core/requests/apiClient';
import { createStorage } from '#/core/storage';
import { createMemorySecureStore } from '#/platform/storage/secureStore';
import { createMemoryStore } from '#/platform/storage/store';
import {
  createFakeBackend,
  deferred,
  FAKE_BASE_URL,
  type FakeResponse,
  offline,
} from '../../../tests/support/fakeBackend';
import { createTestBackendOnline } from '../../../tests/support/testBackendOnline';
import { createAuthService, SignInCancelledError } from './authService';
import { createAuthStore } from './authStore';
import { hasGuestKidLimits } from './endedKidSession';
import { createGuestSession } from './guestSession';
import { createTokenRefresh } from './tokenRefresh';
import { createTokenStore } from './tokenStore';

const anna = { id: 'a', email: 'anna@kinzo.test', username: 'anna', emailVerified: true };
const ben = { ...anna, id: 'b', email: 'ben@kinzo.test', username: 'ben' };
const credentials = { email: 'ben@kinzo.test', password: 'secret' };

const tokens = (name: string) => ({ accessToken: `access-${name}`, refreshToken: `refresh-${name}` });
const session = (user: typeof anna) => (): FakeResponse => ({ body: { data: { user, tokens: tokens(user.id) } } });
const renewed = () => ({ body: { data: { tokens: tokens('renewed') } } });

/** Starts the app with stored data and a backend in memory. */
function startApp(handlers: Parameters<typeof createFakeBackend>[0], stored: Record<string, unknown> = {}) {
  const backend = createFakeBackend(handlers);
  const storage = createStorage(createMemoryStore());
  const secureStore = createMemorySecureStore();
  for (const [key, value] of Object.entries(stored)) {
    if (key === 'kinzo.refreshToken') void secureStore.set(key, String(value));
    else if (typeof value === 'string') storage.setItem(key, value);
    else storage.setJSON(key, value);
  }
  const parts = { storage, baseURL: FAKE_BASE_URL, http: backend.http };
  const tokenStore = createTokenStore({ ...parts, secureStore });
  const api = createApiClient({ ...parts, tokens: tokenStore, reportFailure: vi.fn(), onProfileGone: vi.fn() });
  const refresh = createTokenRefresh({
    tokens: tokenStore,
    deviceId: () => 'mobile-1',
    onAppStateChange: () => () => {},
  });
  const network = createTestBackendOnline();
  const wipeMediaServerSecrets = vi.fn(async () => {});
  const { store, connect } = createAuthStore({
    auth: createAuthService({ api, tokens: tokenStore, storage, restore: refresh.restoreSession }),
    storage,
    startForegroundRefresh: refresh.startForegroundRefresh,
    onNetworkReturn: network.onNetworkReturn,
    ...network.services,
    wipeMediaServerSecrets,
  });
  const ends = [network.connect(), connect()];
  return {
    api,
    backend,
    storage,
    secureStore,
    wipeMediaServerSecrets,
    end: () => ends.forEach((end) => void end()),
    state: store.getState,
    setOnline: network.setOnline,
  };
}

const signedIn = {
  user: anna,
  'kinzo.refreshToken': 'refresh-a',
  library_p1: ['film'],
  settings_p1: {},
  profiles: [],
};

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test.each([
  ['the backend is down', false],
  ["the token can't be read", true],
])('shows the stored user while %s, and restores the session afterwards', async (_, isLocked) => {
  const { state, backend, storage, secureStore, end } = startApp({ 'POST /auth/refresh': offline }, signedIn);
  const read = vi.spyOn(secureStore, 'get');
  if (isLocked) read.mockRejectedValue(new Error('locked'));
  expect(state()).toMatchObject({ user: anna, isAuthenticated: true, isGuest: false, isLoading: false });
  await vi.advanceTimersByTimeAsync(20_000);
  expect(state().user).toEqual(anna);

  read.mockRestore();
  backend.handlers['POST /auth/refresh'] = renewed;
  backend.handlers['GET /user/profile'] = () => ({ body: { data: { ...anna, username: 'anna2' } } });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(state().user?.username).toBe('anna2');
  expect(storage.getJSON('library_p1')).toEqual(['film']);
  end();
});

test('reads the account once when the network returns', async () => {
  const { state, backend, setOnline, end } = startApp({ 'POST /auth/refresh': offline }, signedIn);
  setOnline(false);
  await vi.advanceTimersByTimeAsync(0);
  backend.handlers['POST /auth/refresh'] = renewed;
  backend.handlers['GET /user/profile'] = () => ({ body: { data: ben } });
  setOnline(true);
  setOnline(true);
  await vi.advanceTimersByTimeAsync(0);
  expect(state().user).toEqual(ben);
  expect(backend.sentTo('/user/profile')).toHaveLength(1);
  end();
});

test.each([
  ['revoked', { 'POST /auth/refresh': () => ({ status: 401 }) }, signedIn],
  ['gone', {}, { ...signedIn, 'kinzo.refreshToken': '' }],
  ['refused', { 'POST /auth/refresh': renewed, 'GET /user/profile': () => ({ status: 403 }) }, signedIn],
])(
  'a session that is %s ends at the sign-in screen and deletes the data of the account',
  async (_, handlers, stored) => {
    const { state, storage, secureStore } = startApp(handlers, { ...stored, 'kinzo.uiLanguage': 'de' });
    await vi.advanceTimersByTimeAsync(0);
    expect(state()).toMatchObject({ user: null, isAuthenticated: false, isGuest: false });
    expect(storage.getAllKeys().filter((key) => key !== 'kinzo.sync.deviceId')).toEqual(['kinzo.uiLanguage']);
    expect(await secureStore.get('kinzo.refreshToken')).toBeFalsy();
  },
);

test('a session that is revoked while the app runs ends when the account is next read, and the user is told', async () => {
  const refused = () => ({ status: 401 });
  const handlers = { 'POST /auth/refresh': renewed, 'GET /user/profile': () => ({ body: { data: anna } }) };
  const { state, storage, backend, api, setOnline } = startApp(handlers, signedIn);
  await vi.advanceTimersByTimeAsync(0);
  Object.assign(backend.handlers, { 'POST /auth/refresh': refused, 'GET /sync/settings': refused });
  await expect(api.get('/sync/settings')).rejects.toMatchObject({ response: { status: 401 } });
  await vi.advanceTimersByTimeAsync(100_000);
  expect([state().user, state().wasSessionEnded, storage.getItem('library_p1')]).toEqual([anna, false, '["film"]']);
  setOnline(false);
  setOnline(true);
  await vi.advanceTimersByTimeAsync(0);
  expect([state().user, state().wasSessionEnded, storage.getItem('library_p1')]).toEqual([null, true, null]);
  state().continueWithoutAccount();
  expect(state().wasSessionEnded).toBe(false);
});

test.each([
  ['the same user', anna, '["film"]'],
  ['another user', ben, null],
  ['a guest', null, null],
])('unsent changes of an ended session are kept for the same user only: %s signs in', async (_, next, expected) => {
  const unsent = { pending_library_dirty_p1: ['tt1'], settings_p1: { errorReportingEnabled: false } };
  const handlers = { 'POST /auth/refresh': () => ({ status: 401 }), 'POST /auth/login': session(next ?? anna) };
  const { state, storage, wipeMediaServerSecrets } = startApp(handlers, { ...signedIn, ...unsent });
  await vi.advanceTimersByTimeAsync(0);
  expect([state().user, state().wasSessionEnded, storage.getItem('library_p1')]).toEqual([null, true, '["film"]']);
  expect(storage.getJSON('settings')).toMatchObject({ errorReportingEnabled: false });
  expect(wipeMediaServerSecrets).toHaveBeenCalledOnce();
  expect(state().wouldLoseUnsent(next?.email.toUpperCase())).toBe(expected === null);
  if (next) await state().login(credentials);
  else state().continueWithoutAccount();
  expect([storage.getItem('library_p1'), storage.getItem('pending_library_dirty_p1') !== null]).toEqual([
    expected,
    expected !== null,
  ]);
  expect(state().wouldLoseUnsent()).toBe(false);
  await state().logout();
  expect(storage.getItem('library_p1')).toBeNull();
});

test('unsent changes of an earlier version, which only stored the user id', async () => {
  const stored = { unsentChangesOf: anna.id, library_p1: ['film'], pending_library_dirty_p1: ['tt1'] };
  const { state, storage } = startApp({ 'POST /auth/login': session(anna) }, stored);
  expect([state().wouldLoseUnsent(), state().wouldLoseUnsent(anna.email)]).toEqual([true, false]);
  await state().login(credentials);
  expect(storage.getJSON('pending_library_dirty_p1')).toEqual(['tt1']);
});

test.each([
  ['the same user', anna, {}, [true, 'true']],
  ['another user', ben, {}, [true, null]],
  ['the same user, without a parental PIN', anna, { hasNoParentalPin: '1' }, [false, null]],
])('kid limits outlast a session that was ended elsewhere, for a guest and for %s', async (_, next, more, expected) => {
  const handlers = { 'POST /auth/refresh': () => ({ status: 401 }), 'POST /auth/login': session(next) };
  const { state, storage } = startApp(handlers, { ...signedIn, activeProfileIsKid: 'true', ...more });
  await vi.advanceTimersByTimeAsync(0);
  state().continueWithoutAccount();
  const isKidAsGuest = hasGuestKidLimits(storage);
  await state().login(credentials);
  expect([isKidAsGuest, storage.getItem('activeProfileIsKid')]).toEqual(expected);
  expect(hasGuestKidLimits(storage)).toBe(false);
});

test('kid limits end when the account was deleted on another device', async () => {
  const gone = { status: 401, body: { messageKey: 'api.errors.userNotFound' } };
  const { state, storage } = startApp(
    { 'POST /auth/refresh': () => gone },
    { ...signedIn, activeProfileIsKid: 'true' },
  );
  await vi.advanceTimersByTimeAsync(0);
  expect(state().wasSessionEnded).toBe(true);
  state().continueWithoutAccount();
  expect(hasGuestKidLimits(storage)).toBe(false);
});

test('signing out deletes all data, and does not wait for a silent backend', async () => {
  const handlers = { 'POST /auth/refresh': renewed, 'POST /auth/logout': () => deferred<FakeResponse>().promise };
  const kept = ['media_server_watch_queue_v1_p1', 'library_p1/1', 'simkl.libraryCache.p1'];
  const stored = { ...signedIn, ...Object.fromEntries(kept.map((key) => [key, ['film']])) };
  const { state, storage, backend, secureStore, wipeMediaServerSecrets } = startApp(handlers, stored);
  await vi.advanceTimersByTimeAsync(0);
  await state().logout();
  expect([state().user, state().wasSessionEnded, await secureStore.get('kinzo.refreshToken')]).toEqual([
    null,
    false,
    null,
  ]);
  expect(storage.getAllKeys()).toEqual(['kinzo.sync.deviceId']);
  expect(wipeMediaServerSecrets).toHaveBeenCalledOnce();
  await vi.advanceTimersByTimeAsync(0);
  expect(backend.sentTo('/auth/logout')[0]?.body).toEqual({ refreshToken: 'refresh-renewed' });
});

test.each([
  ['has deleted the account', true, { body: { messageKey: 'api.errors.userNotFound' } }, [null, true, false, null]],
  ['has only ended the session', true, { body: {} }, [null, false, true, '["tt1"]']],
  [
    'is offline and a captive portal responds',
    true,
    { body: { error: 'Sign in to this network' }, isFromProxy: true },
    [anna, false, false, '["tt1"]'],
  ],
  [
    'has deleted the account without a request from here',
    false,
    { body: { messageKey: 'api.errors.userNotFound' } },
    [null, false, true, '["tt1"]'],
  ],
])('after a lost response to a deletion, the backend %s', async (_, isAsked, result, expected) => {
  const handlers = { 'POST /auth/refresh': renewed, 'GET /user/profile': () => ({ body: { data: anna } }) };
  const stored = { ...signedIn, pending_library_dirty_p1: ['tt1'] };
  const { state, storage, backend, setOnline } = startApp(handlers, stored);
  await vi.advanceTimersByTimeAsync(0);
  Object.assign(backend.handlers, { 'POST /auth/account/delete': offline, 'GET /user/profile': offline });
  if (isAsked) await expect(state().deleteAccount('secret')).rejects.toMatchObject({ code: 'ERR_NETWORK' });
  await vi.advanceTimersByTimeAsync(0);
  expect(state().user).toEqual(anna);
  const refuse = () => ({ status: 401, ...result });
  Object.assign(backend.handlers, { 'POST /auth/refresh': refuse, 'GET /user/profile': refuse });
  setOnline(false);
  setOnline(true);
  await vi.advanceTimersByTimeAsync(1000);
  const { user, wasAccountDeleted, wasSessionEnded } = state();
  expect([user, wasAccountDeleted, wasSessionEnded, storage.getItem('pending_library_dirty_p1')]).toEqual(expected);
});

test('a token that has expired and cannot be renewed yet does not end the session', async () => {
  const handlers = { 'POST /auth/refresh': renewed, 'GET /user/profile': () => ({ body: { data: anna } }) };
  const { state, backend, setOnline } = startApp(handlers, signedIn);
  await vi.advanceTimersByTimeAsync(0);
  Object.assign(backend.handlers, { 'POST /auth/refresh': offline, 'GET /user/profile': () => ({ status: 401 }) });
  setOnline(false);
  setOnline(true);
  await vi.advanceTimersByTimeAsync(0);
  expect(state().user).toEqual(anna);
});

test('a server error while reading the account changes nothing', async () => {
  const handlers = { 'POST /auth/refresh': renewed, 'GET /user/profile': () => ({ status: 500 }) };
  const { state } = startApp(handlers, signedIn);
  await vi.advanceTimersByTimeAsync(0);
  expect(state().user).toEqual(anna);
});

const guestStore = {
  guestMode: '1',
  'library_guest/1': ['film'],
  'history_guest/2': ['row'],
  'library_p1/1': ['other'],
  pending_history_p1: { 'tt1::': {} },
  installedAddons: ['x'],
  settings_guest: { autoPlay: true, mediaServers: [{ id: 's' }] },
};

test('a guest who creates an account keeps their data', async () => {
  const { state, storage, backend } = startApp({ 'POST /auth/register': session(ben) }, guestStore);
  expect(state()).toMatchObject({ user: null, isGuest: true });
  await state().register({ ...credentials, username: 'ben' });
  expect(backend.sentTo('/auth/register')[0]?.body).toEqual({ ...credentials, username: 'ben', uiLanguage: 'en' });
  expect(state()).toMatchObject({ user: ben, isGuest: false });
  expect(storage.getJSON('library_guest/1')).toEqual(['film']);
  expect(storage.getJSON('settings')).toMatchObject({ autoPlay: true });
  expect(storage.getAllKeys().sort()).toEqual([
    'guest.ownAccount',
    'guest.pendingAdoption',
    'history_guest/2',
    'installedAddons',
    'kinzo.sync.deviceId',
    'library_guest/1',
    'settings',
    'settings_guest',
    'settings_migration_auto_engine_v3_global',
    'settings_unsent',
    'user',
  ]);
});

test('leaving a new account before it has adopted the data of the guest restores guest mode with all data', async () => {
  const { state, storage, wipeMediaServerSecrets } = startApp(
    { 'POST /auth/register': session(ben), 'POST /auth/login': session(ben) },
    guestStore,
  );
  const own = ['guestMode', 'installedAddons', 'settings_guest', 'library_guest/1', 'history_guest/2'] as const;
  await state().register({ ...credentials, username: 'ben' });
  await state().logout();
  expect(state()).toMatchObject({ user: null, isGuest: true });
  expect(own.map((key) => storage.getJSON(key))).toEqual([1, ...own.slice(1).map((key) => guestStore[key])]);
  expect([storage.getItem('settings'), storage.getItem('guest.pendingAdoption')]).toEqual([null, null]);
  await state().login(credentials);
  expect([storage.getItem('guest.pendingAdoption'), storage.getJSON('library_guest/1')]).toEqual(['1', ['film']]);
  expect(wipeMediaServerSecrets).not.toHaveBeenCalled();
});

test.each([
  ['sign-in', 'login', (app: ReturnType<typeof startApp>) => app.state().continueWithoutAccount()],
  ['sign-in', 'login', (app: ReturnType<typeof startApp>) => app.state().withdrawSignIn()],
  ['sign-up', 'register', (app: ReturnType<typeof startApp>) => app.state().continueWithoutAccount()],
] as const)('a response to a %s after its user went on as a guest changes nothing', async (_, operation, goOn) => {
  const response = deferred<FakeResponse>();
  const app = startApp(
    { [`POST /auth/${operation}`]: () => response.promise, 'POST /auth/logout': () => ({}) },
    guestStore,
  );
  const { state, storage, secureStore, backend } = app;
  const agreesToReplace = vi.fn(async () => true);
  const details = { ...credentials, username: 'ben' };
  const entering = operation === 'login' ? state().login(details, agreesToReplace) : state().register(details);
  goOn(app);
  response.resolve(session(ben)());
  await expect(entering).rejects.toThrow(SignInCancelledError);
  expect(agreesToReplace).not.toHaveBeenCalled();
  expect(state()).toMatchObject({ user: null, isGuest: true });
  expect([storage.getItem('user'), storage.getJSON('library_guest/1')]).toEqual([null, ['film']]);
  expect(await secureStore.get('kinzo.refreshToken')).toBeNull();
  expect(backend.sentTo('/auth/logout')[0]?.body).toEqual({ refreshToken: 'refresh-b' });
});

test.each([
  ['', ben],
  [' whose address is not confirmed', { ...ben, emailVerified: false }],
])(
  'a guest who signs in to an account%s loses their data if they agree, and stays a guest after a failure',
  async (_, user) => {
    const { state, storage, backend } = startApp(
      { 'POST /auth/login': () => ({ status: 400, body: { error: 'No' } }) },
      guestStore,
    );
    await expect(state().login(credentials)).rejects.toMatchObject({ response: { data: { error: 'No' } } });
    expect(state().isGuest).toBe(true);
    expect(storage.getJSON('library_guest/1')).toEqual(['film']);
    backend.handlers['POST /auth/login'] = session(user);
    backend.handlers['POST /auth/logout'] = () => ({});
    await expect(state().login(credentials, async () => false)).rejects.toThrow(SignInCancelledError);
    expect(storage.getJSON('library_guest/1')).toEqual(['film']);
    await state().login(credentials);
    expect(storage.getAllKeys().sort()).toEqual(['kinzo.sync.deviceId', 'user']);
  },
);

test('a guest keeps all data until the address of their account is confirmed, and may sign up again', async () => {
  const unconfirmed = { ...ben, emailVerified: false };
  const app = startApp(
    { 'POST /auth/register': session(unconfirmed), 'POST /auth/login': session(unconfirmed) },
    guestStore,
  );
  const { state, storage, backend, wipeMediaServerSecrets } = app;
  const everything = () => Object.keys(guestStore).filter((key) => storage.getItem(key) === null);
  await state().register({ ...credentials, email: 'mistyped@kinzo.test', username: 'ben' });
  expect([state().user, everything()]).toEqual([unconfirmed, []]);
  await state().logout();
  expect([state().isGuest, everything(), wipeMediaServerSecrets.mock.calls]).toEqual([true, [], []]);

  backend.handlers['POST /auth/register'] = () => ({ status: 409 });
  await expect(state().register({ ...credentials, username: 'Ben' })).rejects.toThrow('409');
  expect([state().isGuest, storage.getItem('user')]).toEqual([true, null]);

  backend.handlers['POST /auth/register'] = session(unconfirmed);
  backend.handlers['POST /auth/account/delete'] = () => ({});
  await state().register({ ...credentials, username: 'ben' });
  expect(backend.requests.slice(-3).map(({ path }) => path)).toEqual([
    '/auth/login',
    '/auth/account/delete',
    '/auth/register',
  ]);
  backend.handlers['POST /auth/verify-email'] = () => ({});
  await state().verifyEmail('123456');
  expect(state()).toMatchObject({ user: ben, isGuest: false });
  expect([storage.getItem('guest.pendingAdoption'), storage.getJSON('library_guest/1')]).toEqual(['1', ['film']]);
  expect(storage.getItem('library_p1/1')).toBeNull();
});

test('after a sign-up without a response, a guest can sign up again after a restart or sign in with all data', async () => {
  const details = { ...credentials, username: 'ben' };
  const { state, storage } = startApp({ 'POST /auth/register': offline }, guestStore);
  await expect(state().register(details)).rejects.toMatchObject({ code: 'ERR_NETWORK' });
  // The sign-up may not have created this account. An older one must not adopt the guest's data.
  expect(createGuestSession(storage).isOwnAccount(details.email)).toBe(false);

  const unconfirmed = { ...ben, emailVerified: false };
  const stored = Object.fromEntries(storage.getAllKeys().map((key) => [key, storage.getItem(key)]));
  const restarted = startApp(
    {
      'POST /auth/login': session(unconfirmed),
      'POST /auth/account/delete': () => ({}),
      'POST /auth/register': session(unconfirmed),
    },
    stored,
  );
  await restarted.state().register(details);
  expect(restarted.backend.requests.map(({ path }) => path)).toEqual([
    '/auth/login',
    '/auth/account/delete',
    '/auth/register',
  ]);

  const signedIn = startApp({ 'POST /auth/login': session(unconfirmed) }, stored);
  await signedIn.state().login(credentials, async () => false);
  await signedIn.state().logout();
  // The address was confirmed on another device.
  signedIn.backend.handlers['POST /auth/login'] = session(ben);
  await signedIn.state().login(credentials);
  expect(signedIn.storage.getJSON('library_guest/1')).toEqual(['film']);
});

test('an account that was created before another user became a guest does not adopt their data', async () => {
  const unconfirmed = session({ ...ben, emailVerified: false });
  const { state, storage } = startApp({ 'POST /auth/register': unconfirmed, 'POST /auth/login': unconfirmed });
  await state().register({ ...credentials, username: 'ben' });
  await state().logout();
  state().continueWithoutAccount();
  storage.setJSON('library_guest/1', ['film']);
  await state().login(credentials);
  expect(storage.getItem('library_guest/1')).toBeNull();
});

test.each([
  ['is deleted to free its names', false, '/auth/account/delete'],
  ['is kept if it was confirmed meanwhile', true, '/auth/logout'],
])('an unconfirmed account from before a restart %s', async (_, emailVerified, expected) => {
  const { state, backend } = startApp(
    {
      'POST /auth/login': session({ ...ben, emailVerified }),
      'POST /auth/account/delete': () => ({}),
      'POST /auth/register': session(anna),
    },
    { ...guestStore, user: { ...ben, emailVerified: false }, madeAccount: { email: ben.email, username: 'ben' } },
  );
  await state().logout();
  await state().register({ ...credentials, username: 'ben' });
  expect(backend.requests.map(({ path }) => path)).toEqual(['/auth/login', expected, '/auth/register']);
});

test('asking for a new code reveals that the address was confirmed on another device', async () => {
  const { state, storage } = startApp(
    {
      'POST /auth/refresh': renewed,
      'POST /auth/resend-verification': () => ({ body: { success: true, alreadyVerified: true } }),
    },
    { ...guestStore, user: { ...ben, emailVerified: false }, 'kinzo.refreshToken': 'refresh-b' },
  );
  await vi.advanceTimersByTimeAsync(0);
  await state().resendVerification();
  expect([state().user, storage.getItem('guest.pendingAdoption')]).toEqual([ben, '1']);
});

test('a late response about the previous account is ignored', async () => {
  const account = deferred<FakeResponse>();
  const { state, storage } = startApp(
    { 'POST /auth/refresh': renewed, 'GET /user/profile': () => account.promise, 'POST /auth/login': session(ben) },
    signedIn,
  );
  await vi.advanceTimersByTimeAsync(0);
  await state().logout();
  await state().login(credentials);
  account.resolve({ body: { data: anna } });
  await vi.advanceTimersByTimeAsync(0);
  expect([state().user, storage.getJSON('user')]).toEqual([ben, ben]);
});

test('a late response does not undo the confirmation of an address', async () => {
  const unconfirmed = { ...anna, emailVerified: false };
  const account = deferred<FakeResponse>();
  const { state } = startApp(
    {
      'POST /auth/refresh': renewed,
      'GET /user/profile': () => account.promise,
      'POST /auth/verify-email': () => ({}),
    },
    { ...signedIn, user: unconfirmed },
  );
  await vi.advanceTimersByTimeAsync(0);
  await state().verifyEmail('123456');
  account.resolve({ body: { data: unconfirmed } });
  await vi.advanceTimersByTimeAsync(0);
  expect(state().user).toEqual(anna);
});

test.each([
  ['confirmed', () => ({ body: { success: true } }), true],
  ['not received', offline, false],
])(
  'signing out everywhere always signs out here, and returns whether the backend has %s it',
  async (_, respond, expected) => {
    const { state, secureStore } = startApp(
      { 'POST /auth/login': session(ben), 'POST /auth/logout-all': respond },
      { guestMode: '1' },
    );
    await state().login(credentials);
    expect(await state().logoutAll()).toBe(expected);
    expect([state().user, state().isGuest, await secureStore.get('kinzo.refreshToken')]).toEqual([null, false, null]);
  },
);

test('a late response to signing out everywhere does not sign out the next user', async () => {
  const late = deferred<FakeResponse>();
  const { state } = startApp(
    { 'POST /auth/refresh': renewed, 'POST /auth/logout-all': () => late.promise, 'POST /auth/login': session(ben) },
    signedIn,
  );
  const isConfirmed = state().logoutAll();
  await vi.advanceTimersByTimeAsync(1000);
  const next = state()
    .logout()
    .then(() => state().login(credentials));
  await vi.advanceTimersByTimeAsync(1000);
  late.resolve({ body: { success: true } });
  expect([await isConfirmed, await next]).toEqual([true, ben]);
  expect(state().user).toEqual(ben);
});
