import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import type { AccountUser } from '#/core/session/authService';
import { createTokenStore } from '#/core/session/tokenStore';
import { clearUserScopedStorage } from '#/core/session/userScopedKeys';
import { createStorage } from '#/core/storage';
import type { ProfileSyncEvent } from '#/core/syncBuses';
import { createMemorySecureStore } from '#/platform/storage/secureStore';
import { createMemoryStore } from '#/platform/storage/store';
import {
  createFakeBackend,
  deferred,
  FAKE_BASE_URL,
  type FakeResponse,
  offline,
} from '../../tests/support/fakeBackend';
import { createTestBackendOnline } from '../../tests/support/testBackendOnline';
import { createProfileService, PROFILE_DEFAULTS } from './profileService';
import type { ProfilesState } from './profileStore';

const anna: AccountUser = { id: 'a', email: 'anna@kinzo.test', username: 'anna', emailVerified: true };
const ben = { ...anna, id: 'b', username: 'ben' };
const main = { id: 'main', name: 'Anna' };
const second = { id: 'second', name: 'Second' };
const kid = { id: 'kid', name: 'Kid', isKid: true };
const input = { ...PROFILE_DEFAULTS, name: 'New' };

const lists =
  (...profiles: object[]) =>
  () => ({ body: { profiles } });

interface Start {
  user?: AccountUser | null;
  isGuest?: boolean;
  stored?: Record<string, unknown>;
}

/** The store as the app starts it, with a fake backend. */
async function start(handlers: Parameters<typeof createFakeBackend>[0], options: Start = {}) {
  vi.resetModules();
  const { createProfileStore } = await import('./profileStore');
  // Imported after `resetModules`, so that the store and this client share the same error classes for `instanceof`.
  const { createApiClient } = await import('#/core/requests/apiClient');
  const backend = createFakeBackend(handlers);
  const storage = createStorage(createMemoryStore());
  for (const [key, value] of Object.entries(options.stored ?? {})) {
    if (typeof value === 'string') storage.setItem(key, value);
    else storage.setJSON(key, value);
  }
  const parts = { storage, baseURL: FAKE_BASE_URL, http: backend.http };
  const tokens = createTokenStore({ ...parts, secureStore: createMemorySecureStore() });
  await tokens.setTokens({ accessToken: 'access', refreshToken: 'refresh' });
  const api = createApiClient({ ...parts, tokens, reportFailure: vi.fn(), onProfileGone: vi.fn() });
  const { user = anna, isGuest = false } = options;
  const account = createStore(() => ({ user, isGuest, isLoading: false, wasAccountDeleted: false }));
  let emitGone: (id: string, route: string) => void = () => {};
  let emitSync: (event: ProfileSyncEvent) => Promise<void> = async () => {};
  const onActiveProfileLost = vi.fn();
  const onProfileDeleted = vi.fn();
  const report = vi.fn();
  const service = createProfileService(api, storage);
  const network = createTestBackendOnline();
  network.connect();
  const { store, connect } = createProfileStore({
    ...network.services,
    service,
    account,
    onActiveProfileGone(listener) {
      emitGone = listener;
      return () => {};
    },
    subscribeProfileSync(listener) {
      emitSync = listener;
      return () => {};
    },
    refreshTheme: vi.fn(),
    report,
    onProfileDeleted,
    onActiveProfileLost,
  });
  connect();
  const settle = () => vi.advanceTimersByTimeAsync(0);
  await settle();
  return {
    backend,
    backendOnline: network.services.backendOnline,
    service,
    storage,
    account,
    onActiveProfileLost,
    onProfileDeleted,
    report,
    store,
    settle,
    state: store.getState,
    /** The device's storage, for another start. */
    stored: () => Object.fromEntries(storage.getAllKeys().map((key) => [key, storage.getItem(key)])),
    activeId: () => store.getState().activeProfile?.id,
    signIn: (next: AccountUser | null) => account.setState({ user: next, isGuest: false }),
    profileGone: (id: string) => emitGone(id, 'history'),
    profilesChanged: () => emitSync({ type: 'changed' }),
  };
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

test('an account without profiles gets one with the name of its user', async () => {
  const app = await start({
    'GET /profiles': lists(),
    'POST /profiles': ({ body }) => ({ body: { profile: { id: 'made', ...(body as object) } } }),
  });
  expect(app.state()).toMatchObject({ isReady: true, isLoading: false, loadFailed: false });
  expect(app.state().activeProfile).toMatchObject({ id: 'made', name: 'anna', avatarImage: 'kz1:happy:cyan:still' });
  expect(app.storage.getItem('activeProfileId')).toBe('made');
});

test('a first profile that another device has just made is taken', async () => {
  const results = [lists(), lists(main, second)];
  const app = await start({
    'GET /profiles': () => results.shift()!(),
    'POST /profiles': () => ({ status: 409 }),
  });
  expect(app.activeId()).toBe('main');
});

test('an account that cannot be asked gets no profile; it is asked again until it answers', async () => {
  let isUp = false;
  const app = await start({ 'GET /profiles': () => (isUp ? lists(main)() : { status: 500 }) });
  expect(app.state()).toMatchObject({ isReady: true, loadFailed: true, profiles: [] });
  isUp = true;
  await vi.advanceTimersByTimeAsync(5000);
  expect(app.state()).toMatchObject({ loadFailed: false, activeProfile: main });
  expect(app.backend.requests.some(({ method }) => method === 'POST')).toBe(false);
});

test('an account whose address is not confirmed yet has no say in who is watching', async () => {
  const app = await start({ 'GET /profiles': lists(main) }, { user: null, isGuest: true });
  app.signIn({ ...anna, emailVerified: false });
  await app.settle();
  expect([app.activeId(), app.backend.requests]).toEqual(['guest', []]);
  app.signIn(anna);
  await app.settle();
  expect(app.activeId()).toBe('main');
});

test('without a network the device goes on with the profiles it knows', async () => {
  const stored = { profiles: [main, second], activeProfileId: 'second' };
  const app = await start({ 'GET /profiles': offline }, { stored });
  expect(app.activeId()).toBe('second');
});

test('nobody waits for the account when the device knows the profiles', async () => {
  const response = deferred<FakeResponse>();
  const stored = { profiles: [main, second], activeProfileId: 'second' };
  const app = await start({ 'GET /profiles': () => response.promise }, { stored });
  expect(app.state()).toMatchObject({ isReady: true, activeProfile: second });
  response.resolve(lists(main, { ...second, name: 'Renamed' })());
  await app.settle();
  expect(app.state().activeProfile?.name).toBe('Renamed');
});

test.each([[[]], [[second]], [[main, second]]])(
  '"ask who is watching" asks at the start alone (known: %j)',
  async (profiles) => {
    const stored = { profiles, activeProfileId: 'second', profileStartMode: 'ask' };
    const app = await start({ 'GET /profiles': lists(main, second) }, { stored });
    expect(app.activeId()).toBeUndefined();
    app.state().switchProfile('second');
    await app.profilesChanged();
    expect(app.activeId()).toBe('second');
  },
);

test('the device knows at once that a kid is watching, and that none is any more', async () => {
  const app = await start({ 'GET /profiles': lists(main, kid) }, { stored: { activeProfileId: 'main' } });
  for (const [id, isKid] of [
    ['kid', true],
    ['main', false],
  ] as const) {
    app.state().switchProfile(id);
    expect(app.service.getActiveProfileIsKid()).toBe(isKid);
  }
});

test('a kid whose profile is deleted elsewhere is not let into another one, not even by a restart', async () => {
  const profiles = [main, kid];
  const handlers = { 'GET /profiles': () => lists(...profiles)() };
  const app = await start(handlers, { stored: { activeProfileId: 'kid' } });
  expect(app.activeId()).toBe('kid');
  profiles.pop();
  await app.profilesChanged();
  expect(app.onActiveProfileLost).toHaveBeenCalledOnce();
  const restarted = await start(handlers, { stored: app.stored() });
  for (const { state, storage } of [app, restarted]) {
    expect(state()).toMatchObject({ activeProfile: null, isKidMode: true });
    expect(storage.getItem('activeProfileIsKid')).toBe('true');
  }
  app.state().switchProfile('main');
  expect(app.state()).toMatchObject({ activeProfile: main, isKidMode: false });
});

test.each([
  ['goes on if another one has chosen the same profile', main, main, 'main', false],
  ['asks who is watching if another one has chosen a different profile', second, main, null, false],
  ['of a kid, even a deleted one, asks for the PIN too', kid, main, null, true],
  ['asks for the PIN too if another one has chosen a kid', main, kid, null, true],
])('a browser tab %s', async (_, here, there, activeId, isKid) => {
  const { service } = await start({ 'GET /profiles': lists(main, second) });
  const openTab = (tab = new Map<string, string>()) => {
    vi.stubGlobal('sessionStorage', {
      getItem: (key: string) => tab.get(key) ?? null,
      setItem: (key: string, text: string) => tab.set(key, text),
    });
    return tab;
  };
  const choose = ({ id, isKid = false }: { id: string; isKid?: boolean }) => service.setActiveProfileId(id, isKid);
  const tab = openTab();
  choose(here);
  openTab();
  choose(there);
  openTab(tab);
  service.forgetProfileOfOtherTab();
  expect([service.getActiveProfileId(), service.getActiveProfileIsKid()]).toEqual([activeId, isKid]);
});

test('a profile that the backend no longer knows is dropped and reported once', async () => {
  const profiles: object[] = [main, second, { id: 'third' }];
  const app = await start({ 'GET /profiles': () => lists(...profiles)() }, { stored: { activeProfileId: 'second' } });
  app.profileGone('main');
  expect(app.activeId()).toBe('second');
  profiles.splice(1, 1);
  app.profileGone('second');
  await app.settle();
  expect(app.state().profiles.map(({ id }) => id)).toEqual(['main', 'third']);
  expect(app.activeId()).toBeUndefined();
  app.state().switchProfile('second');
  app.profileGone('second');
  expect(app.report).toHaveBeenCalledOnce();
  expect(app.report).toHaveBeenCalledWith(expect.objectContaining({ errorCode: 'history_404' }));
});

test('what was asked for one account is not shown to the next', async () => {
  const first = deferred<FakeResponse>();
  const responses = [() => first.promise, lists(main, second)];
  const app = await start({ 'GET /profiles': () => responses.shift()!() });
  app.signIn(null);
  expect(app.state()).toMatchObject({ isReady: true, profiles: [] });
  app.signIn(ben);
  await app.settle();
  first.resolve(lists({ id: 'of-anna' })());
  await app.settle();
  expect(app.state().profiles.map(({ id }) => id)).toEqual(['main', 'second']);
  expect(app.storage.getJSON('profiles')).toHaveLength(2);
});

test.each([
  ['first', lists(), async () => {}],
  ['further', lists(main), ({ createProfile }: ProfilesState) => createProfile(input)],
])('a %s profile that was created for one account is not shown to the next', async (_, ofAnna, create) => {
  const created = deferred<FakeResponse>();
  const responses = [ofAnna, lists(second)];
  const app = await start({ 'GET /profiles': () => responses.shift()!(), 'POST /profiles': () => created.promise });
  const creation = create(app.state());
  app.signIn(ben);
  await app.settle();
  created.resolve({ body: { profile: { id: 'of-anna' } } });
  await creation;
  await app.settle();
  const stored = app.storage.getJSON<unknown[]>('profiles');
  expect([app.activeId(), app.state().profiles, stored]).toMatchObject(['second', [second], [second]]);
});

test('signing out is one step: the first decision stays made', async () => {
  const app = await start({ 'GET /profiles': lists(main) });
  const seen: boolean[] = [];
  app.store.subscribe(({ isReady }) => seen.push(isReady));
  app.signIn(null);
  expect(seen).not.toContain(false);
  expect(app.storage.getItem('activeProfileId')).toBeNull();
});

test('a guest has one profile that stays as it is, and loses it by signing in', async () => {
  const app = await start({ 'GET /profiles': lists(main, second) }, { user: null, isGuest: true });
  expect(app.state()).toMatchObject({ activeProfile: { id: 'guest', name: 'Guest' }, canCreateMore: false });
  for (const attempt of [
    app.state().createProfile(input),
    app.state().updateProfile('guest', input),
    app.state().deleteProfile('guest'),
  ]) {
    await expect(attempt).rejects.toThrow('Profiles need a Kinzo account.');
  }
  app.signIn(anna);
  expect(app.state()).toMatchObject({ profiles: [], activeProfile: null, isLoading: true });
});

test('kids profiles are the main profile’s to manage', async () => {
  const app = await start({ 'GET /profiles': lists(main, second, kid) }, { stored: { activeProfileId: 'second' } });
  const { createProfile, updateProfile, deleteProfile } = app.state();
  await expect(createProfile({ ...input, isKid: true })).rejects.toThrow('Only the main profile can create kids');
  await expect(updateProfile('kid', { name: 'X' })).rejects.toThrow('Only the main profile can manage kids');
  await expect(updateProfile('main', { isKid: true })).rejects.toThrow('The main profile cannot be a kids profile');
  await expect(deleteProfile('kid')).rejects.toThrow('Only the main profile can delete kids');
  await deleteProfile('main');
  await updateProfile('unknown', input);
  expect(app.backend.requests.filter(({ method }) => method !== 'GET')).toEqual([]);
});

test('what waits for the account is sent before another profile takes its place', async () => {
  const app = await start({ 'GET /profiles': lists(main, second) }, { stored: { activeProfileId: 'main' } });
  const senders: unknown[] = [];
  app.backendOnline.addUnsent({ name: 'library', isThere: () => true, send: async () => senders.push(app.activeId()) });
  app.state().switchProfile('second');
  expect([senders, app.activeId()]).toEqual([['main'], 'second']);
});

test('what the device keeps of a profile goes when the account says that it was deleted, not when it just lacks it', async () => {
  const account = { profiles: [main, second, kid], deletedIds: [] as string[] };
  const handlers = { 'GET /profiles': () => ({ body: account }) };
  const app = await start(handlers, { stored: { activeProfileId: 'main' } });
  const gone = app.onProfileDeleted.mock.calls;
  // The backend is restored from a backup without the second profile.
  account.profiles = [main, kid];
  await app.profilesChanged();
  app.state().switchProfile('second');
  app.profileGone('second');
  await app.settle();
  expect(gone).toEqual([]);
  Object.assign(account, { profiles: [main], deletedIds: ['kid'] });
  app.state().switchProfile('kid');
  app.profileGone('kid');
  await app.settle();
  expect(gone).toEqual([['kid']]);

  // The second profile is deleted while this device is signed out.
  clearUserScopedStorage(app.storage);
  account.deletedIds.push('second');
  const later = await start(handlers, { stored: app.stored() });
  expect(later.onProfileDeleted.mock.calls).toEqual([['second']]);
});

test('what the device keeps goes with the whole account', async () => {
  const app = await start({ 'GET /profiles': lists(main, second) });
  app.account.setState({ user: null, wasAccountDeleted: true });
  expect(app.onProfileDeleted.mock.calls).toEqual([['main'], ['second']]);
});

test('what the account did counts, also when its answer was lost', async () => {
  let profiles: object[] = [main, second];
  let isCutOff = false;
  const app = await start(
    {
      'GET /profiles': () => (isCutOff ? offline() : lists(...profiles)()),
      'POST /profiles'({ body }) {
        if (profiles.length > 2) return { status: 409, body: { error: 'A profile with that name already exists' } };
        profiles = [...profiles, { id: 'new', ...(body as object) }];
        return offline();
      },
      'PATCH /profiles/new'({ body }) {
        profiles = [main, second, { id: 'new', ...(body as object) }];
        return { body: {} };
      },
      'DELETE /profiles/new'() {
        if (profiles.length < 3) return { status: 404, body: { error: 'Profile not found' } };
        profiles = [main, second];
        return offline();
      },
    },
    { stored: { activeProfileId: 'main' } },
  );
  const ids = () => app.state().profiles.map(({ id }) => id);
  isCutOff = true;
  await expect(app.state().createProfile(input)).rejects.toMatchObject({ code: 'ERR_NETWORK' });
  isCutOff = false;
  // The user changes the input before trying again.
  await expect(app.state().createProfile({ ...input, isKid: true })).resolves.toMatchObject({ id: 'new' });
  expect([ids(), profiles.at(-1)]).toEqual([['main', 'second', 'new'], expect.objectContaining({ isKid: true })]);

  isCutOff = true;
  await expect(app.state().deleteProfile('new')).rejects.toMatchObject({ code: 'ERR_NETWORK' });
  expect([ids().length, app.onProfileDeleted.mock.calls]).toEqual([3, []]);
  await app.state().deleteProfile('new');
  expect([ids(), app.activeId()]).toEqual([['main', 'second'], 'main']);
  expect(app.onProfileDeleted.mock.calls).toEqual([['new']]);
});

test('from a kid’s profile no profile is managed', async () => {
  const app = await start({ 'GET /profiles': lists(main, second, kid) }, { stored: { activeProfileId: 'main' } });
  app.state().switchProfile('kid');
  const { createProfile, updateProfile, deleteProfile } = app.state();
  for (const attempt of [createProfile(input), updateProfile('second', { name: 'X' }), deleteProfile('second')]) {
    await expect(attempt).rejects.toThrow('Only a grown-up profile can manage profiles.');
  }
  expect(app.backend.requests.filter(({ method }) => method !== 'GET')).toEqual([]);
});

test('what was changed here still holds after a restart without a network', async () => {
  const app = await start({
    'GET /profiles': lists(main, second),
    'PATCH /profiles/second': () => ({}),
    'POST /profiles': ({ body }) => ({ body: { profile: { id: 'new', ...(body as object) } } }),
  });
  app.state().switchProfile('main');
  await app.state().updateProfile('second', { isKid: true });
  await app.state().createProfile(input);
  app.state().switchProfile('second');
  const restarted = await start({ 'GET /profiles': offline }, { stored: app.stored() });
  expect(restarted.state()).toMatchObject({ activeProfile: { id: 'second', isKid: true }, isKidMode: true });
  expect(restarted.state().profiles.map(({ id }) => id)).toEqual(['main', 'second', 'new']);
});

test('a change that was made while the list was on its way stays', async () => {
  const slow = deferred<FakeResponse>();
  const responses = [lists(main), () => slow.promise, lists(main, { ...input, id: 'new' })];
  const app = await start({
    'GET /profiles': () => responses.shift()!(),
    'POST /profiles': ({ body }) => ({ body: { profile: { id: 'new', ...(body as object) } } }),
    'DELETE /profiles/new': () => ({}),
  });
  const loaded = app.profilesChanged();
  await app.state().createProfile(input);
  slow.resolve(lists(main)());
  await loaded;
  expect(app.state().profiles.map(({ id }) => id)).toEqual(['main', 'new']);
  app.state().switchProfile('new');
  await app.state().deleteProfile('new');
  expect(app.activeId()).toBe('main');
});
