/*
 * Runs the tracker store against a scripted service, simulated time and storage in memory. `setUp`
 * builds this world: a test scripts the backend through `responses`, picks a profile with `watch`,
 * fires outside events, and compares the names of the requests that were sent. Reading that log
 * also empties it, so many tests read it once just to drop the requests of their preparation.
 * Stores opened in the same world share storage and clock, which is how a restart is played
 * through.
 */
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

/**
 * Carries a `response`, since the store takes both the status code and the backend's message from
 * there. Without a message, the store falls back to its own text.
 */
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
  /** Overrides the default responses. */
  const responses: Partial<Record<keyof TrackerService, () => unknown>> = {};
  // The name is logged before the answer is produced, so requests that fail or hang are recorded
  // too. `responses` is read at each call, which lets a test change an answer after the store was
  // opened.
  const respond = (name: keyof TrackerService, usual: () => unknown) => async () => {
    asked.push(name);
    return (responses[name] ?? usual)();
  };
  // Returns a function, so that `lastSyncAt` is the time of the request and not of the setup.
  // `more` comes last and can therefore set it to null.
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
  // These do nothing until a store calls `connect`, which puts its own listeners here. They hold
  // one listener each, so a second connected store would replace the first.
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
      backendOnline: { subscribe: reached.add },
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
    responses,
    status,
    pass,
    /** Returns the requests since the last call of this function, after waiting for pending ones. */
    async asked() {
      await pass(0);
      return asked.splice(0).join(' ');
    },
    reach: reached.emit,
    // The network event has to come first: the store ignores news from the backend while it
    // believes that the device is offline.
    online(isConnected: boolean) {
      emitNetwork({ isConnected });
      if (isConnected) reached.emit();
    },
    comeBack: () => emitAppState('active'),
    watch(store: ReturnType<typeof open>, profileId: string | null, accountId: string | null = 'a') {
      // Stored before `setSession`, which starts a check at once. In the other order the stored id
      // would not match the session yet, and the status request would be skipped.
      storage.setItem('activeProfileId', profileId ?? '');
      store.setSession({ accountId, profileId, isReady: true });
    },
  };
}

/**
 * The check reads the status and starts a sync. After `syncNow`, the sync asks for lists, status
 * and playbacks together, and the check then loads the lists once more.
 */
const SYNC = 'getStatus syncNow getLibrary getStatus getPlaybacks getLibrary';

test('a linked tracker syncs automatically at intervals, and shows its cached lists after a restart', async () => {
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

  // While offline, neither a return to the app nor a manual sync sends anything.
  world.online(false);
  world.comeBack();
  expect(await tracker.store.getState().syncNow()).toBeNull();
  // Nothing is sent if the backend is reported online while the device still counts as offline.
  world.reach();
  expect(await world.asked()).toBe('');
  world.online(true);
  // Only the status is read, as the last automatic sync has just happened. After 15 minutes, the
  // same check runs the whole sequence again.
  expect(await world.asked()).toBe('getStatus');
  await world.pass(15 * MINUTE);
  world.comeBack();
  expect(await world.asked()).toBe(SYNC);

  const next = world.open();
  world.watch(next, 'p1');
  // Read before any response can arrive, so the lists and playbacks come from the cache that the
  // first store wrote. The status is not cached.
  expect(next.store.getState()).toMatchObject({ status: null, library: { connected: true }, playbacks: [] });
  world.watch(next, 'p2');
  expect(next.store.getState()).toMatchObject({ library: null, items: [] });
});

test('lists and playbacks are loaded again after the first import, a removal and a change of settings', async () => {
  const world = setUp();
  const tracker = world.open();
  world.responses.getStatus = world.status({ connected: false });
  world.watch(tracker, 'p1');
  await world.asked();
  // Linked but never synced, so the store waits for the first import. The log below holds this
  // load and one poll three seconds later.
  world.responses.getStatus = world.status({ lastSyncAt: null });
  await tracker.store.getState().loadStatus();
  await world.pass(3000);
  expect(await world.asked()).toBe('getStatus getStatus');
  // The store polls for the first import itself, since the tracker's page may be closed.
  world.responses.getStatus = world.status();
  world.responses.getPlaybacks = () => ({ playbacks: [{ imdbId: 'tt2', type: 'movie', progress: 40 }] });
  await world.pass(3000);
  expect(await world.asked()).toBe('getStatus getLibrary getPlaybacks');
  expect(tracker.store.getState().playbacks).toHaveLength(1);

  // Back to the default empty answer, so the reload after the removal finds nothing in progress.
  delete world.responses.getPlaybacks;
  await tracker.store.getState().removePlaybackByContent({ imdbId: 'tt2', type: 'movie' });
  expect(tracker.store.getState().playbacks).toEqual([]);
  await world.asked();
  await tracker.store.getState().setSettings({ syncWatchlist: false });
  expect(await world.asked()).toBe('setSettings getLibrary');
});

test.each([
  ['linked, with its first import already done', { connected: false }],
  ['switched on again', { enabled: false }],
])('a tracker that is %s loads its lists and playbacks at once', async (_, before) => {
  const world = setUp();
  const tracker = world.open();
  world.responses.getStatus = world.status(before);
  world.watch(tracker, 'p1');
  // Drops the requests of the first check. A paused tracker is still linked, so in the second case
  // these include a whole sync.
  await world.asked();
  delete world.responses.getStatus;
  await tracker.store.getState().loadStatus();
  expect(await world.asked()).toBe('getStatus getLibrary getPlaybacks');
  expect(tracker.store.getState()).toMatchObject({ items: [{ status: 'completed' }], playbacks: [] });
});

test('a response for one profile is ignored after a switch to another', async () => {
  const world = setUp();
  const tracker = world.open();
  let deliver = (_: unknown) => {};
  // Keeps the request pending until the test calls `deliver`. With an unlinked status no sync
  // runs, so `loadLibrary` is the only one to ask for the lists.
  world.responses.getLibrary = () => new Promise((resolve) => (deliver = resolve));
  world.responses.getStatus = world.status({ connected: false });
  world.watch(tracker, 'p1');
  await world.asked();
  const loading = tracker.store.getState().loadLibrary();
  expect(tracker.store.getState().isLoading).toBe(true);
  await world.asked();
  world.watch(tracker, 'p2');
  deliver({ connected: true, items: [] });
  expect(await loading).toBeNull();
  expect(tracker.store.getState()).toMatchObject({ library: null, isLoading: false });
  // A cache write uses the profile of the current session, so an accepted late response would have
  // been stored as the lists of p2.
  expect(world.storage.getAllKeys().filter((key) => key.includes('libraryCache'))).toEqual([]);

  // No request is sent while another profile's id is stored, since the request would be for that profile.
  world.storage.setItem('activeProfileId', 'p1');
  await world.asked();
  expect(await tracker.store.getState().loadStatus()).toBeNull();
  expect(await world.asked()).toBe('');
});

test('a link that was made elsewhere is detected when the lists load', async () => {
  const world = setUp();
  const tracker = world.open();
  world.responses.getStatus = world.status({ connected: false });
  world.watch(tracker, 'p1');
  await world.asked();
  // The lists say `connected` while the known status does not, so the status is read again. With
  // `lastSyncAt` null the import still counts as pending, which keeps further list requests out of
  // the log.
  world.responses.getStatus = world.status({ lastSyncAt: null });
  await tracker.store.getState().loadLibrary();
  expect(await world.asked()).toBe('getLibrary getStatus');
  expect(tracker.store.getState().status?.connected).toBe(true);
});

test('unlinking an account deletes the writes that were queued for it', async () => {
  const world = setUp();
  const tracker = world.open();
  world.watch(tracker, 'p1');
  // The queue of p2 must survive, because only the profile that is being unlinked loses its
  // writes.
  for (const profileId of ['p1', 'p2']) world.storage.setItem(`pending_simkl_writes_${profileId}`, '{}');
  await tracker.store.getState().disconnect();
  expect(world.storage.getAllKeys().filter((key) => key.startsWith('pending'))).toEqual(['pending_simkl_writes_p2']);
});

test('refreshIfStale accepts lists that are a few minutes old', async () => {
  const world = setUp();
  const tracker = world.open();
  world.responses.getStatus = world.status({ connected: false });
  world.watch(tracker, 'p1');
  await world.asked();
  delete world.responses.getStatus;
  const { loadLibrary } = tracker.store.getState();
  await loadLibrary();
  await world.asked();
  // At 14 minutes the held lists are returned without a request. Two minutes later, at 16, they
  // are too old and are requested again.
  await world.pass(14 * MINUTE);
  expect(await loadLibrary({ refreshIfStale: true })).toMatchObject({ connected: true });
  expect(await world.asked()).toBe('');
  await world.pass(2 * MINUTE);
  await loadLibrary({ refreshIfStale: true });
  expect(await world.asked()).toBe('getLibrary');
});

test("an error shows the backend's message, but a 401 shows none", async () => {
  const world = setUp();
  const tracker = world.open();
  const fail = (status: number, message?: string) => () => {
    throw refusal(status, message);
  };
  world.watch(tracker, 'p1');
  await world.asked();
  const { loadLibrary, loadStatus, syncNow, setSettings } = tracker.store.getState();
  // Read anew each time, since a state object fetched earlier does not show later changes.
  const error = () => tracker.store.getState().error;
  world.responses.getLibrary = fail(500, 'Simkl is resting');
  await loadLibrary();
  expect(error()).toBe('Simkl is resting');
  world.responses.getStatus = fail(401);
  await loadStatus();
  // The silent 401 neither replaces the earlier error nor clears it.
  expect(error()).toBe('Simkl is resting');

  // Data that fails to load after a sync stays as it was.
  await syncNow();
  expect(tracker.store.getState()).toMatchObject({ error: null, library: { connected: true }, isSyncing: false });
  world.responses.setSettings = fail(500);
  await setSettings({ syncWatchlist: false });
  expect(error()).toBe('Failed to save Simkl settings');
});

test('the status is loaded again once the backend is online, unless it is known', async () => {
  const world = setUp();
  const tracker = world.open();
  tracker.connect();
  world.responses.getStatus = () => {
    throw refusal(503);
  };
  world.watch(tracker, 'p1');
  expect(await world.asked()).toBe('getStatus');
  expect(tracker.store.getState()).toMatchObject({ status: null, error: expect.any(String) });
  world.responses.getStatus = world.status({ connected: false });
  // The device never went offline here, so it is the stored error that lets this event start a
  // check. Once the status has loaded, the error is gone and the next event is ignored.
  world.reach();
  expect(await world.asked()).toBe('getStatus');
  expect(tracker.store.getState()).toMatchObject({ status: { connected: false }, error: null });
  world.reach();
  expect(await world.asked()).toBe('');
});

test('pausing or unlinking a tracker deletes its lists and cache', async () => {
  const world = setUp();
  const tracker = world.open();
  const { setEnabled, disconnect, syncNow } = tracker.store.getState();
  const kept = () => world.storage.getItem('simkl.libraryCache.p1');
  for (const leave of [() => setEnabled(false), disconnect]) {
    world.watch(tracker, 'p1');
    await syncNow();
    expect(kept()).not.toBeNull();
    // A list, as the check started by `watch` may ask for the lists as well. All of these
    // responses arrive only after the tracker was paused or unlinked.
    const late: ((response: unknown) => void)[] = [];
    world.responses.getLibrary = () => new Promise((resolve) => late.push(resolve));
    const loading = tracker.store.getState().loadLibrary();
    await leave();
    for (const deliver of late) deliver({ connected: true, items: [] });
    // The profile is still p1, but pausing and unlinking both replace the session object, and a
    // response is taken only if that object is the same as when it was requested.
    expect(await loading).toBeNull();
    expect([kept(), tracker.store.getState()]).toMatchObject([null, { library: null, isLoading: false }]);
    delete world.responses.getLibrary;
  }
  // Lists that report no link must not leave a cache behind either.
  world.responses.getLibrary = () => ({ connected: false });
  await syncNow();
  expect(kept()).toBeNull();
});

test('a change whose response was lost is found in the status', async () => {
  const world = setUp();
  const tracker = world.open();
  world.watch(tracker, 'p1');
  await world.pass(0);
  const { setEnabled, setSettings, disconnect } = tracker.store.getState();
  const shown = () => tracker.store.getState().status;
  const link = { connected: true, enabled: true, settings: { syncWatchlist: true } };
  // Builds the status from `link` for each request, so it shows what the lost changes did to it.
  world.responses.getStatus = () => world.status(link)();
  // Applies the change and then fails without a response, as if only the answer had gone missing.
  // The store then looks for the change in the status and treats it as a success if it is there.
  const lose = (change: () => void) => () => {
    change();
    throw new Error('Network Error');
  };
  world.responses.setSettings = lose(() => Object.assign(link.settings, { syncWatchlist: false }));
  await setSettings({ syncWatchlist: false });
  expect(shown()?.settings?.syncWatchlist).toBe(false);
  world.responses.disable = lose(() => Object.assign(link, { enabled: false }));
  await setEnabled(false);
  expect([shown()?.enabled, tracker.store.getState().error]).toEqual([false, null]);
  world.responses.disconnect = lose(() => Object.assign(link, { connected: false }));
  expect(await disconnect()).toBe(true);
});

test('disconnect resolves to true only if the account was unlinked', async () => {
  const world = setUp();
  const tracker = world.open();
  world.watch(tracker, 'p1');
  const { disconnect } = tracker.store.getState();
  // The status still reports a link, so the failure stands, the session is kept and the result is
  // false.
  world.responses.disconnect = () => Promise.reject(refusal(503));
  expect(await disconnect()).toBe(false);
  delete world.responses.disconnect;
  expect(await disconnect()).toBe(true);
});
