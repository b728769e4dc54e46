import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { RequestFailure } from '#/core/requests/requestClient';
import type { MediaServerEntry } from '#/core/servers/mediaServerTypes';
import { clearUserScopedStorage } from '#/core/session/userScopedKeys';
import { createStorage } from '#/core/storage';
import type { SettingsSyncEvent } from '#/core/syncBuses';
import { createMemoryStore } from '#/platform/storage/store';
import { deferred } from '../../../tests/support/fakeBackend';
import { createTestBackendOnline } from '../../../tests/support/testBackendOnline';
import { adoptGuestSettings } from './loadSettings';
import { type ProfileSettings, type StoredSettings, settingsFrom } from './profileSettings';
import { createSettingsStore } from './settingsStore';

function createWorld(profileId: string | null, stored: Record<string, unknown> = {}) {
  const storage = createStorage(createMemoryStore());
  for (const [key, value] of Object.entries(stored)) storage.setJSON(key, value);
  const network = createTestBackendOnline();
  let session = 1;
  let onEvent: (event: SettingsSyncEvent) => Promise<void> = async () => {};
  const world = {
    account: new Map<string, StoredSettings>(),
    pushed: [] as { id: string | null; settings: ProfileSettings; changed: readonly string[] }[],
    /** The backend is offline. */
    isAway: false,
    refusesPushes: false,
    /** Awaited by each push, if set. */
    slowPush: undefined as Promise<void> | undefined,
  };
  const pullSettings = vi.fn(async (id: string | null) => {
    if (world.isAway) throw new Error('away');
    return world.account.get(id ?? '') ?? null;
  });
  const setTelemetryDisabled = vi.fn();
  const setActiveMediaServers = vi.fn();
  const { store, setProfile, connect } = createSettingsStore(
    {
      storage,
      ...network.services,
      sync: {
        pullSettings,
        async pushSettings(settings, id, changed) {
          if (world.isAway || world.refusesPushes) throw new Error('away');
          if (world.slowPush) await world.slowPush;
          world.pushed.push({ id, settings, changed });
          world.account.set(id ?? '', { ...settings });
        },
      },
      currentSession: () => session,
      subscribeSettingsSync(listener) {
        onEvent = listener;
        return () => {};
      },
      playerHeight: () => 411,
      setTelemetryDisabled,
      registerSecretBases: vi.fn(),
      setActiveMediaServers,
    },
    profileId,
  );
  return {
    world,
    storage,
    pullSettings,
    setTelemetryDisabled,
    setActiveMediaServers,
    state: store.getState,
    setProfile,
    connect() {
      const ends = [network.connect(), connect()];
      return () => {
        for (const end of ends) end();
      };
    },
    backOnline: network.backOnline,
    signOut() {
      session += 1;
      clearUserScopedStorage(storage);
      setProfile(null);
    },
    receive: (values: StoredSettings | null, askedAt = Number.POSITIVE_INFINITY) =>
      onEvent({ type: 'changed', values, askedAt }),
  };
}

const settle = () => vi.advanceTimersByTimeAsync(0);

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test('a new profile starts with the shared settings, and its engine is migrated once', () => {
  const { storage, state, setProfile } = createWorld('p1', { settings: { videoPlayerEngine: 'exo', autoPlay: true } });
  expect(state().settings).toMatchObject({ videoPlayerEngine: 'auto', autoPlay: true });
  expect(storage.getJSON('settings_p1')).toEqual(state().settings);
  expect(storage.getJSON('settings')).toEqual({ videoPlayerEngine: 'exo', autoPlay: true });
  state().updateSettings({ videoPlayerEngine: 'exo' });
  setProfile(null);
  setProfile('p1');
  expect(state().settings.videoPlayerEngine).toBe('exo');
});

test('a burst of changes is pushed once', async () => {
  const { state, connect, world } = createWorld('p1');
  connect();
  await settle();
  expect([state().hydrated, world.pushed]).toEqual([true, []]);
  for (const audioLanguage of ['de', 'fr', 'it']) state().updateSettings({ audioLanguage });
  state().updateSettings({ nightMode: true });
  await vi.advanceTimersByTimeAsync(2000);
  expect(world.pushed).toEqual([{ id: 'p1', settings: state().settings, changed: ['audioLanguage'] }]);
  expect(state().settings).toMatchObject({ audioLanguage: 'it', nightMode: true });
});

test('changes made before the first response win over the settings of the backend', async () => {
  const { state, connect, world, backOnline, storage } = createWorld('p1');
  world.account.set('p1', { subtitleLanguage: 'fr', audioLanguage: 'fr' });
  world.isAway = true;
  connect();
  await settle();
  state().updateSettings({ subtitleLanguage: 'de', seasonal: { id: 'winter', state: 'off' } });
  await vi.advanceTimersByTimeAsync(100_000);
  expect([state().hydrated, storage.getJSON('settings_p1')]).toMatchObject([false, { subtitleLanguage: 'de' }]);
  world.isAway = false;
  backOnline();
  await settle();
  const expected = { subtitleLanguage: 'de', audioLanguage: 'fr', seasonal: { id: 'winter', state: 'off' } };
  expect(state()).toMatchObject({ hydrated: true, settings: expected });
  expect(world.account.get('p1')).toMatchObject(expected);
});

test('a failed push is repeated when the backend is online', async () => {
  const { state, connect, world, backOnline } = createWorld('p1');
  connect();
  await settle();
  world.refusesPushes = true;
  state().updateSettings({ audioLanguage: 'de' });
  await vi.advanceTimersByTimeAsync(2000);
  world.refusesPushes = false;
  backOnline();
  await settle();
  expect(world.account.get('p1')).toMatchObject({ audioLanguage: 'de' });
  await vi.advanceTimersByTimeAsync(100_000);
  expect(world.pushed).toHaveLength(1);
});

test('a change that was not pushed before the page closed is pushed after the next start', async () => {
  const before = createWorld('p1');
  before.connect();
  await settle();
  before.state().updateSettings({ subtitleLanguage: 'sv' });
  const restart = async ({ storage }: typeof before) => {
    vi.clearAllTimers();
    const next = createWorld('p1', Object.fromEntries(storage.getAllKeys().map((key) => [key, storage.getJSON(key)])));
    next.world.account.set('p1', { subtitleLanguage: 'en', audioLanguage: 'fr' });
    next.connect();
    await vi.advanceTimersByTimeAsync(2000);
    return next;
  };

  const next = await restart(before);
  expect(next.state().settings).toMatchObject({ subtitleLanguage: 'sv', audioLanguage: 'fr' });
  expect(next.world.pushed).toMatchObject([{ id: 'p1', settings: next.state().settings }]);
  const last = await restart(next);
  expect([last.state().settings.subtitleLanguage, last.world.pushed]).toEqual(['en', []]);
});

test('an unsent change survives updates from other devices, even if it is made during a push', async () => {
  const { state, connect, receive, world, pullSettings } = createWorld('p1');
  connect();
  await settle();
  state().updateSettings({ subtitleLanguage: 'sv' });
  await receive({ subtitleLanguage: 'en', audioLanguage: 'fr' });
  expect(state().settings).toMatchObject({ subtitleLanguage: 'sv', audioLanguage: 'fr' });
  const response = deferred<StoredSettings | null>();
  pullSettings.mockReturnValueOnce(response.promise);
  await vi.advanceTimersByTimeAsync(2000);
  response.resolve({ autoPlay: true });
  await null;
  state().updateSettings({ subtitleLanguage: 'nb' });
  await vi.advanceTimersByTimeAsync(2000);
  expect(state().settings).toMatchObject({ subtitleLanguage: 'nb', audioLanguage: 'fr', autoPlay: true });
  expect(world.account.get('p1')).toEqual(state().settings);
});

test("a change that isn't the user's own is stored, but neither sent nor kept against one from another device", async () => {
  const { state, connect, receive, world, storage } = createWorld('p1');
  connect();
  await settle();
  const seasonal = { id: 'winter', state: 'on' } as const;
  state().updateHere({ seasonal });
  await vi.advanceTimersByTimeAsync(2000);
  expect([world.pushed, storage.getJSON('settings_p1')]).toMatchObject([[], { seasonal }]);
  await receive({ seasonal: { id: 'winter', state: 'off' } });
  expect(state().settings.seasonal?.state).toBe('off');
});

test('a response from before the latest update is ignored', async () => {
  const { state, connect, receive, world, pullSettings } = createWorld('p1');
  const response = deferred<StoredSettings | null>();
  pullSettings.mockReturnValueOnce(response.promise);
  connect();
  world.account.set('p1', { subtitleLanguage: 'sv' });
  await receive({ subtitleLanguage: 'sv' });
  response.resolve({ subtitleLanguage: 'de' });
  await settle();
  expect(state().settings.subtitleLanguage).toBe('sv');
});

test('an update from before the latest push is ignored', async () => {
  const { state, connect, receive } = createWorld('p1');
  connect();
  await settle();
  const askedAt = Date.now();
  state().updateSettings({ subtitleLanguage: 'sv' });
  await vi.advanceTimersByTimeAsync(2000);
  await receive({ subtitleLanguage: 'en' }, askedAt);
  expect(state().settings.subtitleLanguage).toBe('sv');
});

test('changes of a profile that was left at once are pushed too, with its own settings', async () => {
  const { state, connect, setProfile, world } = createWorld('p1');
  connect();
  await settle();
  state().updateSettings({ audioLanguage: 'de' });
  setProfile('p2');
  state().updateSettings({ audioLanguage: 'fr' });
  await vi.advanceTimersByTimeAsync(2000);
  expect(['p1', 'p2'].map((id) => world.account.get(id)?.audioLanguage)).toEqual(['de', 'fr']);
  expect(state().settings.audioLanguage).toBe('fr');
});

test.each([
  [403, 'noRights', 'de'],
  [404, 'profileNotFound', undefined],
])(
  'changes of another profile that are refused with %i %s do not block others, and are dropped only if it is gone',
  async (...given) => {
    const [status, key, kept] = given;
    const { state, connect, setProfile, world, pullSettings } = createWorld('p1');
    connect();
    await settle();
    state().updateSettings({ audioLanguage: 'de' });
    const refusal = new RequestFailure('ERR_BAD_STATUS', '', { method: 'GET', baseURL: '', url: '' });
    refusal.response = { status, headers: {}, data: { messageKey: `api.errors.${key}` } };
    const respond = pullSettings.getMockImplementation()!;
    pullSettings.mockImplementation((id) => (id === 'p1' ? Promise.reject(refusal) : respond(id)));
    setProfile('p2');
    await vi.advanceTimersByTimeAsync(2000);
    pullSettings.mockImplementation(respond);
    state().updateSettings({ audioLanguage: 'fr' });
    await vi.advanceTimersByTimeAsync(2000);
    expect(['p1', 'p2'].map((id) => world.account.get(id)?.audioLanguage)).toEqual([kept, 'fr']);
  },
);

test('a late response for the previous profile does not start a sync for the current one', async () => {
  const { state, setProfile, connect, pullSettings } = createWorld('p1');
  connect();
  await settle();
  const result = deferred<null>();
  pullSettings.mockReturnValueOnce(result.promise);
  setProfile('p2');
  setProfile('p1');
  await settle();
  state().updateSettings({ audioLanguage: 'de' });
  pullSettings.mockClear();
  result.resolve(null);
  await settle();
  expect(pullSettings).not.toHaveBeenCalled();
});

test('responses for a previous profile or user are ignored', async () => {
  const { state, connect, setProfile, signOut, pullSettings, world, storage } = createWorld('p1');
  const responses = [deferred<StoredSettings | null>(), deferred<StoredSettings | null>()];
  for (const { promise } of responses) pullSettings.mockReturnValueOnce(promise);
  connect();
  setProfile('p2');
  responses[0]?.resolve({ audioLanguage: 'of p1' });
  await settle();
  expect(state().settings.audioLanguage).toBe('en');
  state().updateSettings({ audioLanguage: 'de' });
  signOut();
  setProfile('p3');
  responses[1]?.resolve({ audioLanguage: 'of p2' });
  await vi.advanceTimersByTimeAsync(3000);
  expect([world.pushed, storage.getJSON('settings_p2'), state().settings.audioLanguage]).toEqual([[], null, 'en']);
});

test('an update from another device is applied, and one without values causes a sync', async () => {
  const { state, connect, receive, pullSettings } = createWorld('p1');
  connect();
  await settle();
  pullSettings.mockClear();
  await receive({ autoPlay: true, errorReportingEnabled: false, showRatingsOnPosters: 'no' });
  expect(state().settings).toMatchObject({ autoPlay: true, errorReportingEnabled: true, showRatingsOnPosters: true });
  expect(pullSettings).not.toHaveBeenCalled();
  await receive(null);
  await receive({});
  expect(pullSettings).toHaveBeenCalledTimes(2);
});

test('settings of a guest are not sent', async () => {
  const { state, connect, pullSettings, world, storage, backOnline } = createWorld('guest');
  connect();
  state().updateSettings({ autoPlay: true });
  backOnline();
  await vi.advanceTimersByTimeAsync(3000);
  expect([pullSettings.mock.calls, world.pushed]).toEqual([[], []]);
  expect(storage.getJSON('settings_guest')).toMatchObject({ autoPlay: true });
});

test('the first profile of a former guest gets and sends their choices, including the engine', async () => {
  const guest = createWorld('guest');
  guest.connect();
  guest.state().updateSettings({ subtitleLanguage: 'sv', videoPlayerEngine: 'exo' });
  // Another device has changed a setting since the address was confirmed there.
  guest.world.account.set('p1', { autoPlay: true });
  clearUserScopedStorage(guest.storage, true);
  adoptGuestSettings(guest.storage);
  guest.setProfile(null);
  guest.setProfile('p1');
  await settle();
  expect(guest.state().settings).toMatchObject({ subtitleLanguage: 'sv', autoPlay: true, videoPlayerEngine: 'exo' });
  expect(guest.world.pushed.map(({ changed }) => changed)).toEqual([['subtitleLanguage']]);
});

test('error reporting stays off after a sign-out, while all other settings are deleted', () => {
  const { state, signOut, setProfile, setTelemetryDisabled } = createWorld('p1');
  state().updateSettings({ errorReportingEnabled: false, audioLanguage: 'de' });
  signOut();
  setProfile('p2');
  expect(state().settings).toEqual({ ...settingsFrom(null), errorReportingEnabled: false });
  expect(setTelemetryDisabled.mock.calls).toEqual([[true]]);
  state().updateSettings({ errorReportingEnabled: true });
  signOut();
  setProfile('p3');
  expect(state().settings.errorReportingEnabled).toBe(true);
});

const serverOf = (id: string): MediaServerEntry => ({
  id,
  type: 'emby',
  name: 'Home',
  address: 'http://10.0.0.2:8096',
  serverId: 'x',
  userName: 'jo',
});

test('servers that were linked, hidden and unlinked on two devices are merged', async () => {
  const { state, connect, world, backOnline } = createWorld('p1');
  const [hidden, unlinkedHere, hiddenAndUnlinked, linkedHere, linkedThere] = ['a', 'b', 'c', 'd', 'e'].map(serverOf);
  const off = (server?: MediaServerEntry) => ({ ...server!, enabled: false as const });
  world.account.set('p1', { mediaServers: [hidden, unlinkedHere, hiddenAndUnlinked] });
  connect();
  await settle();
  world.isAway = true;
  state().updateSettings({ mediaServers: [off(hidden), off(hiddenAndUnlinked), linkedHere!] });
  await vi.advanceTimersByTimeAsync(100_000);
  world.account.set('p1', { mediaServers: [hidden, unlinkedHere, linkedThere] });
  world.isAway = false;
  backOnline();
  await settle();
  const joined = [off(hidden), linkedThere, linkedHere];
  expect([state().settings.mediaServers, world.account.get('p1')?.mediaServers]).toEqual([joined, joined]);
  state().updateSettings({ mediaServers: [linkedThere!] });
  await vi.advanceTimersByTimeAsync(2000);
  expect(world.account.get('p1')?.mediaServers).toEqual([linkedThere]);
});

test('the servers of a user who signs out during a push are not stored again', async () => {
  const { state, connect, world, signOut, storage } = createWorld('p1');
  connect();
  await settle();
  const push = deferred<void>();
  world.slowPush = push.promise;
  state().updateSettings({ mediaServers: [serverOf('a')] });
  await vi.advanceTimersByTimeAsync(2000);
  signOut();
  push.resolve();
  await settle();
  expect(world.pushed).toHaveLength(1);
  expect(JSON.stringify(storage.getAllKeys().map((key) => storage.getJSON(key)))).not.toContain('10.0.0.2');
});

test('reporting consent and media servers follow the active profile', async () => {
  const server = serverOf('s');
  const { connect, state, setProfile, setTelemetryDisabled, setActiveMediaServers } = createWorld('p1', {
    settings_p1: { errorReportingEnabled: false, mediaServers: [server] },
    settings_p2: {},
  });
  connect();
  expect(setTelemetryDisabled.mock.calls).toEqual([[true]]);
  expect(setActiveMediaServers.mock.calls).toEqual([['p1', [server]]]);
  state().updateSettings({ autoPlay: true });
  expect(setActiveMediaServers).toHaveBeenCalledOnce();
  setProfile('p2');
  expect(setTelemetryDisabled).toHaveBeenLastCalledWith(false);
  expect(setActiveMediaServers).toHaveBeenLastCalledWith('p2', []);
});
