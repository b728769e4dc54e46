import { expect, test } from 'vitest';
import { RequestFailure } from '#/core/requests/requestClient';
import { createStorage } from '#/core/storage';
import { isoTime } from '#/core/values/times';
import { createMemoryStore } from '#/platform/storage/store';
import { createListeners } from '#/platform/subscription';
import { createSimulatedTime } from '../../../tests/simulation/simulatedTime';
import { simklToTrackerItem } from './trackerItems';
import { TRACKERS, type TrackerStatus } from './trackerRegistry';
import type { TrackerService } from './trackerServices';
import { createTrackerStore } from './trackerStore';

const MINUTE = 60_000;

function refusal(status: number, message?: string): RequestFailure {
  const request = { method: 'GET', baseURL: '', url: '/' };
  const failure = new RequestFailure('ERR_BAD_STATUS', `Request failed with status code ${status}`, request);
  failure.response = { status, headers: {}, data: { message } };
  return failure;
}

function setUp() {
  const { clock, pass } = createSimulatedTime(Date.parse('2026-03-10T12:00:00Z'));
  const storage = createStorage(createMemoryStore());
  const asked: string[] = [];
  /** What a call answers with instead of the usual. */
  const responses: Partial<Record<keyof TrackerService, () => unknown>> = {};
  const respond = (name: keyof TrackerService, usual: () => unknown) => async () => {
    asked.push(name);
    return (responses[name] ?? usual)();
  };
  const status =
    (more: Partial<TrackerStatus> = {}) =>
    () => ({ configured: true, connected: true, enabled: true, lastSyncAt: isoTime(clock.now()), ...more });
  const service = {
    getStatus: respond('getStatus', status()),
    getLibrary: respond('getLibrary', () => ({
      connected: true,
      refreshedAt: isoTime(clock.now()),
      items: [{ type: 'movie', imdbId: 'tt1', simklStatus: 'completed' }],
    })),
    getPlaybacks: respond('getPlaybacks', () => ({ playbacks: [] })),
    removePlaybackByContent: respond('removePlaybackByContent', () => undefined),
    syncNow: respond('syncNow', () => 'done'),
    disable: respond('disable', status({ enabled: false })),
    disconnect: respond('disconnect', () => undefined),
    setSettings: respond('setSettings', () => ({ settings: { syncWatchlist: false } })),
  } as unknown as TrackerService;
  let emitNetwork = (_: { isConnected: boolean }) => {};
  let emitAppState = (_: string) => {};
  const reached = createListeners('test');
  const open = () =>
    createTrackerStore({
      descriptor: TRACKERS.simkl,
      service,
      toItem: simklToTrackerItem,
      storage,
      clock,
      reach: { subscribe: reached.add },
      watchNetwork(listener) {
        emitNetwork = listener;
        return () => {};
      },
      onAppStateChange(listener) {
        emitAppState = listener;
        return () => {};
      },
    });
  return {
    open,
    storage,
    answers: responses,
    status,
    pass,
    /** What was asked since the last look, once all is quiet. */
    async asked() {
      await pass(0);
      return asked.splice(0).join(' ');
    },
    reach: reached.emit,
    online(isConnected: boolean) {
      emitNetwork({ isConnected });
      if (isConnected) reached.emit();
    },
    comeBack: () => emitAppState('active'),
    watch(store: ReturnType<typeof open>, profileId: string | null, accountId: string | null = 'a') {
      storage.setItem('activeProfileId', profileId ?? '');
      store.setSession({ accountId, profileId, isReady: true });
    },
  };
}

const SYNC = 'getStatus syncNow getLibrary getStatus getPlaybacks getLibrary';

test('a linked tracker syncs by itself now and then, and its lists show at once the next time', async () => {
  const world = setUp();
  const tracker = world.open();
  tracker.connect();
  world.watch(tracker, null);
  expect(await world.asked()).toBe('');
  world.watch(tracker, 'p1');
  expect(await world.asked()).toBe(SYNC);
  expect(tracker.store.getState()).toMatchObject({
    items: [{ status: 'completed' }],
    isSyncing: false,
    isLoading: false,
  });

  world.online(false);
  world.comeBack();
  expect(await tracker.store.getState().syncNow()).toBeNull();
  // Others try again while the device is still offline.
  world.reach();
  expect(await world.asked()).toBe('');
  world.online(true);
  expect(await world.asked()).toBe('getStatus');
  await world.pass(15 * MINUTE);
  world.comeBack();
  expect(await world.asked()).toBe(SYNC);

  const next = world.open();
  world.watch(next, 'p1');
  expect(next.store.getState()).toMatchObject({ status: null, library: { connected: true }, playbacks: [] });
  world.watch(next, 'p2');
  expect(next.store.getState()).toMatchObject({ library: null, items: [] });
});

test('the lists and what is in progress follow the first import, a removal, and a change of what is kept', async () => {
  const world = setUp();
  const tracker = world.open();
  world.answers.getStatus = world.status({ connected: false });
  world.watch(tracker, 'p1');
  await world.asked();
  world.answers.getStatus = world.status({ lastSyncAt: null });
  await tracker.store.getState().loadStatus();
  await world.pass(3000);
  expect(await world.asked()).toBe('getStatus getStatus');
  // Nobody has to look at the tracker's page for it.
  world.answers.getStatus = world.status();
  world.answers.getPlaybacks = () => ({ playbacks: [{ imdbId: 'tt2', type: 'movie', progress: 40 }] });
  await world.pass(3000);
  expect(await world.asked()).toBe('getStatus getLibrary getPlaybacks');
  expect(tracker.store.getState().playbacks).toHaveLength(1);

  delete world.answers.getPlaybacks;
  await tracker.store.getState().removePlaybackByContent({ imdbId: 'tt2', type: 'movie' });
  expect(tracker.store.getState().playbacks).toEqual([]);
  await world.asked();
  await tracker.store.getState().setSettings({ syncWatchlist: false });
  expect(await world.asked()).toBe('setSettings getLibrary');
});

test.each([
  ['linked, with its first import done before anyone looked', { connected: false }],
  ['switched on again', { enabled: false }],
])('a tracker that is %s shows its lists and what is in progress at once', async (_, before) => {
  const world = setUp();
  const tracker = world.open();
  world.answers.getStatus = world.status(before);
  world.watch(tracker, 'p1');
  await world.asked();
  delete world.answers.getStatus;
  await tracker.store.getState().loadStatus();
  expect(await world.asked()).toBe('getStatus getLibrary getPlaybacks');
  expect(tracker.store.getState()).toMatchObject({ items: [{ status: 'completed' }], playbacks: [] });
});

test('an answer for one profile never lands in another', async () => {
  const world = setUp();
  const tracker = world.open();
  let deliver = (_: unknown) => {};
  world.answers.getLibrary = () => new Promise((resolve) => (deliver = resolve));
  world.answers.getStatus = world.status({ connected: false });
  world.watch(tracker, 'p1');
  await world.asked();
  const loading = tracker.store.getState().loadLibrary();
  expect(tracker.store.getState().isLoading).toBe(true);
  await world.asked();
  world.watch(tracker, 'p2');
  deliver({ connected: true, items: [] });
  expect(await loading).toBeNull();
  expect(tracker.store.getState()).toMatchObject({ library: null, isLoading: false });
  expect(world.storage.getAllKeys().filter((key) => key.includes('libraryCache'))).toEqual([]);

  // The backend's client would still speak for the other one.
  world.storage.setItem('activeProfileId', 'p1');
  await world.asked();
  expect(await tracker.store.getState().loadStatus()).toBeNull();
  expect(await world.asked()).toBe('');
});

test('a link that was made elsewhere shows as soon as its lists do', async () => {
  const world = setUp();
  const tracker = world.open();
  world.answers.getStatus = world.status({ connected: false });
  world.watch(tracker, 'p1');
  await world.asked();
  world.answers.getStatus = world.status({ lastSyncAt: null });
  await tracker.store.getState().loadLibrary();
  expect(await world.asked()).toBe('getLibrary getStatus');
  expect(tracker.store.getState().status?.connected).toBe(true);
});

test('what waited for an account is not sent to the next one', async () => {
  const world = setUp();
  const tracker = world.open();
  world.watch(tracker, 'p1');
  for (const profileId of ['p1', 'p2']) world.storage.setItem(`pending_simkl_writes_${profileId}`, '{}');
  await tracker.store.getState().disconnect();
  expect(world.storage.getAllKeys().filter((key) => key.startsWith('pending'))).toEqual(['pending_simkl_writes_p2']);
});

test('lists a few minutes old are good enough for whoever says so', async () => {
  const world = setUp();
  const tracker = world.open();
  world.answers.getStatus = world.status({ connected: false });
  world.watch(tracker, 'p1');
  await world.asked();
  delete world.answers.getStatus;
  const { loadLibrary } = tracker.store.getState();
  await loadLibrary();
  await world.asked();
  await world.pass(14 * MINUTE);
  expect(await loadLibrary({ refreshIfStale: true })).toMatchObject({ connected: true });
  expect(await world.asked()).toBe('');
  await world.pass(2 * MINUTE);
  await loadLibrary({ refreshIfStale: true });
  expect(await world.asked()).toBe('getLibrary');
});

test('a failure is told in the words of the backend, and a refused sign-in not at all', async () => {
  const world = setUp();
  const tracker = world.open();
  const fail = (status: number, message?: string) => () => {
    throw refusal(status, message);
  };
  world.watch(tracker, 'p1');
  await world.asked();
  const { loadLibrary, loadStatus, syncNow, setSettings } = tracker.store.getState();
  const error = () => tracker.store.getState().error;
  world.answers.getLibrary = fail(500, 'Simkl is resting');
  await loadLibrary();
  expect(error()).toBe('Simkl is resting');
  world.answers.getStatus = fail(401);
  await loadStatus();
  expect(error()).toBe('Simkl is resting');

  // What can't be read after a sync stays as it was.
  await syncNow();
  expect(tracker.store.getState()).toMatchObject({ error: null, library: { connected: true }, isSyncing: false });
  world.answers.setSettings = fail(500);
  await setSettings({ syncWatchlist: false });
  expect(error()).toBe('Failed to save Simkl settings');
});

test('how the link stands is asked again once the account can be reached, and not when it is known', async () => {
  const world = setUp();
  const tracker = world.open();
  tracker.connect();
  world.answers.getStatus = () => {
    throw refusal(503);
  };
  world.watch(tracker, 'p1');
  expect(await world.asked()).toBe('getStatus');
  expect(tracker.store.getState()).toMatchObject({ status: null, error: expect.any(String) });
  world.answers.getStatus = world.status({ connected: false });
  world.reach();
  expect(await world.asked()).toBe('getStatus');
  expect(tracker.store.getState()).toMatchObject({ status: { connected: false }, error: null });
  world.reach();
  expect(await world.asked()).toBe('');
});

test('a paused tracker and one that is no longer linked leave nothing behind', async () => {
  const world = setUp();
  const tracker = world.open();
  const { setEnabled, disconnect, syncNow } = tracker.store.getState();
  const kept = () => world.storage.getItem('simkl.libraryCache.p1');
  for (const leave of [() => setEnabled(false), disconnect]) {
    world.watch(tracker, 'p1');
    await syncNow();
    expect(kept()).not.toBeNull();
    const late: ((response: unknown) => void)[] = [];
    world.answers.getLibrary = () => new Promise((resolve) => late.push(resolve));
    const loading = tracker.store.getState().loadLibrary();
    await leave();
    for (const deliver of late) deliver({ connected: true, items: [] });
    expect(await loading).toBeNull();
    expect([kept(), tracker.store.getState()]).toMatchObject([null, { library: null, isLoading: false }]);
    delete world.answers.getLibrary;
  }
  world.answers.getLibrary = () => ({ connected: false });
  await syncNow();
  expect(kept()).toBeNull();
});

test('a change whose answer was lost shows as it was made', async () => {
  const world = setUp();
  const tracker = world.open();
  world.watch(tracker, 'p1');
  await world.pass(0);
  const { setEnabled, setSettings, disconnect } = tracker.store.getState();
  const shown = () => tracker.store.getState().status;
  const link = { connected: true, enabled: true, settings: { syncWatchlist: true } };
  world.answers.getStatus = () => world.status(link)();
  const lose = (change: () => void) => () => {
    change();
    throw new Error('Network Error');
  };
  world.answers.setSettings = lose(() => Object.assign(link.settings, { syncWatchlist: false }));
  await setSettings({ syncWatchlist: false });
  expect(shown()?.settings?.syncWatchlist).toBe(false);
  world.answers.disable = lose(() => Object.assign(link, { enabled: false }));
  await setEnabled(false);
  expect([shown()?.enabled, tracker.store.getState().error]).toEqual([false, null]);
  world.answers.disconnect = lose(() => Object.assign(link, { connected: false }));
  expect(await disconnect()).toBe(true);
});

test('only a link that has ended is said to have', async () => {
  const world = setUp();
  const tracker = world.open();
  world.watch(tracker, 'p1');
  const { disconnect } = tracker.store.getState();
  world.answers.disconnect = () => Promise.reject(refusal(503));
  expect(await disconnect()).toBe(false);
  delete world.answers.disconnect;
  expect(await disconnect()).toBe(true);
});
