import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createDebouncedPush } from '#/core/requests/debouncedPush';
import { clearUserScopedStorage } from '#/core/session/userScopedKeys';
import { createStorage } from '#/core/storage';
import type { SettingsSyncEvent } from '#/core/syncBuses';
import { createMemoryStore } from '#/platform/storage/store';
import { later } from '../../../tests/support/fakeBackend';
import type { ProfileSettings, StoredSettings } from './profileSettings';
import { createSettingsStore } from './settingsStore';

function createWorld(profileId: string | null, stored: Record<string, StoredSettings> = {}) {
  const storage = createStorage(createMemoryStore());
  for (const [key, value] of Object.entries(stored)) storage.setJSON(key, value);
  const account = new Map<string, StoredSettings>();
  const pushed: { id: string | null; settings: ProfileSettings }[] = [];
  const pullSettings = vi.fn(async (id: string | null) => account.get(id ?? '') ?? null);
  let isSignedIn = true;
  let session = 1;
  let onToken: (isHeld: boolean) => void = () => {};
  let onEvent: (event: SettingsSyncEvent) => Promise<void> = async () => {};
  const setTelemetryDisabled = vi.fn();
  const setActiveMediaServers = vi.fn();
  const { store, setProfile, connect } = createSettingsStore(
    {
      storage,
      sync: { pullSettings, pushSettings: async (settings, id) => void pushed.push({ id, settings }) },
      debouncedPush: createDebouncedPush(storage, () => session),
      isSignedIn: () => isSignedIn,
      subscribeAccessToken(listener) {
        onToken = listener;
        return () => {};
      },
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
    storage,
    account,
    pushed,
    pullSettings,
    setTelemetryDisabled,
    setActiveMediaServers,
    state: store.getState,
    setProfile,
    connect,
    setSignedIn(isHeld: boolean) {
      isSignedIn = isHeld;
      session += 1;
      if (!isHeld) clearUserScopedStorage(storage);
      onToken(isHeld);
    },
    receive: (values: StoredSettings | null) => onEvent({ type: 'changed', values }),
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

test('a new profile begins with the shared record, and the engine is set right once', () => {
  const { storage, state, setProfile } = createWorld('p1', { settings: { videoPlayerEngine: 'exo', autoPlay: true } });
  expect(state().settings).toMatchObject({ videoPlayerEngine: 'auto', autoPlay: true });
  expect(storage.getJSON('settings_p1')).toEqual(state().settings);
  expect(storage.getJSON('settings')).toEqual({ videoPlayerEngine: 'exo', autoPlay: true });
  state().updateSettings({ videoPlayerEngine: 'exo' });
  setProfile(null);
  setProfile('p1');
  expect(state().settings.videoPlayerEngine).toBe('exo');
});

test('a burst of changes is pushed once, whole, and only after the account has told what it holds', async () => {
  const { state, connect, pullSettings, pushed, account, storage } = createWorld('p1');
  account.set('p1', { subtitleLanguage: 'fr' });
  pullSettings.mockRejectedValueOnce(new Error('offline'));
  connect();
  await settle();
  state().updateSettings({ subtitleLanguage: 'de', autoPlay: true });
  await vi.advanceTimersByTimeAsync(9000);
  expect([pushed, state().hydrated]).toEqual([[], false]);
  expect(storage.getJSON('settings_p1')).toMatchObject({ subtitleLanguage: 'de' });

  await vi.advanceTimersByTimeAsync(1000);
  expect(state()).toMatchObject({ hydrated: true, isLoading: false });
  expect(state().settings).toMatchObject({ subtitleLanguage: 'fr', autoPlay: true });

  for (const audioLanguage of ['de', 'fr', 'it']) state().updateSettings({ audioLanguage });
  await vi.advanceTimersByTimeAsync(2000);
  expect(pushed.map(({ id, settings }) => [id, settings.audioLanguage, settings.autoPlay])).toEqual([
    ['p1', 'it', true],
  ]);
});

test('a change whose push was cut off by the end of the page outlives the next start, and is sent then', async () => {
  const before = createWorld('p1');
  before.connect();
  await settle();
  before.state().updateSettings({ subtitleLanguage: 'sv' });
  const restart = async ({ storage }: typeof before) => {
    vi.clearAllTimers();
    const world = createWorld(
      'p1',
      Object.fromEntries(storage.getAllKeys().map((key) => [key, storage.getJSON(key)!])),
    );
    world.account.set('p1', { subtitleLanguage: 'en', audioLanguage: 'fr' });
    world.connect();
    await vi.advanceTimersByTimeAsync(2000);
    return world;
  };

  const next = await restart(before);
  expect(next.state().settings).toMatchObject({ subtitleLanguage: 'sv', audioLanguage: 'fr' });
  expect(next.pushed).toEqual([{ id: 'p1', settings: next.state().settings }]);
  const last = await restart(next);
  expect([last.state().settings.subtitleLanguage, last.pushed]).toEqual(['en', []]);
});

test('an unsent change outlasts every answer of the account, and its push takes along what came meanwhile', async () => {
  const { state, connect, receive, account, pushed } = createWorld('p1');
  account.set('p1', { subtitleLanguage: 'en' });
  connect();
  await settle();
  state().updateSettings({ subtitleLanguage: 'sv' });
  await state().pullSettings();
  await receive({ subtitleLanguage: 'en', audioLanguage: 'fr' });
  await vi.advanceTimersByTimeAsync(2000);
  expect(state().settings).toMatchObject({ subtitleLanguage: 'sv', audioLanguage: 'fr' });
  expect(pushed).toEqual([{ id: 'p1', settings: state().settings }]);
});

test('after a sign-out nothing is pushed until the account has told again what it holds', async () => {
  const { state, connect, setProfile, pullSettings, pushed } = createWorld('p1');
  connect();
  await settle();
  setProfile(null);
  pullSettings.mockRejectedValue(new Error('offline'));
  setProfile('p1');
  state().updateSettings({ autoPlay: true });
  await vi.advanceTimersByTimeAsync(5000);
  expect([pushed, state().hydrated]).toEqual([[], false]);
});

test('two profiles changed within the wait are both pushed, each with its own record', async () => {
  const { state, connect, setProfile, pushed } = createWorld('p1');
  connect();
  await settle();
  state().updateSettings({ audioLanguage: 'de' });
  setProfile('p2');
  await settle();
  state().updateSettings({ audioLanguage: 'fr' });
  await vi.advanceTimersByTimeAsync(2000);
  expect(pushed.map(({ id, settings }) => [id, settings.audioLanguage])).toEqual([
    ['p1', 'de'],
    ['p2', 'fr'],
  ]);
});

test('what the former profile or user asked for reaches nobody else', async () => {
  const { state, connect, setProfile, setSignedIn, pullSettings, pushed, storage } = createWorld('p1');
  const answer = later<StoredSettings | null>();
  pullSettings.mockReturnValueOnce(answer.promise);
  connect();
  setProfile('p2');
  answer.resolve({ audioLanguage: 'of p1' });
  await settle();
  expect(state().settings.audioLanguage).toBe('en');
  state().updateSettings({ audioLanguage: 'de' });
  setSignedIn(false);
  setSignedIn(true);
  await vi.advanceTimersByTimeAsync(3000);
  expect(pushed).toEqual([]);
  expect(storage.getItem('lastSync_settings')).toBeNull();
});

test('news from another device: values are taken as they are, a message without any makes the app ask', async () => {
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

test('a choice about the season outlives pulls of older data until it has been sent', async () => {
  const { state, connect, receive } = createWorld('p1');
  const older = { seasonal: { id: 'winter', state: 'on' } };
  connect();
  await settle();
  state().updateSettings({ seasonal: { id: 'winter', state: 'off' } });
  await receive(older);
  expect(state().settings.seasonal?.state).toBe('off');
  await vi.advanceTimersByTimeAsync(2000);
  await receive(older);
  expect(state().settings.seasonal?.state).toBe('on');
});

test('the guest profile asks nothing and sends nothing', async () => {
  const { state, connect, pullSettings, pushed, storage } = createWorld('guest');
  connect();
  state().updateSettings({ autoPlay: true });
  await vi.advanceTimersByTimeAsync(3000);
  expect([pullSettings.mock.calls, pushed]).toEqual([[], []]);
  expect(storage.getJSON('settings_guest')).toMatchObject({ autoPlay: true });
});

test('consent and media servers follow the active profile', async () => {
  const server = {
    id: 's',
    type: 'emby',
    name: 'Home',
    address: 'http://10.0.0.2:8096',
    serverId: 'x',
    userName: 'jo',
  };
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
