import { createStore } from 'zustand/vanilla';
import type { Clock } from '#/core/clock';
import type { TelemetryEvent } from '#/core/reports/telemetryTypes';
import type { BackendOnline } from '#/core/requests/backendOnline';
import { GUEST_PROFILE_ID, serverProfileId } from '#/core/session/guestProfile';
import type { GuestSession } from '#/core/session/guestSession';
import { loadSettingsForProfile } from '#/core/settings/loadSettings';
import type { KeyValueStorage } from '#/core/storage';
import type { Unsubscribe } from '#/platform/subscription';
import { createLibraryQueues } from '../queues/libraryQueues';
import type { SyncEngine } from '../sync/syncEngine';
import type { SyncService } from '../sync/syncService';
import { createEditClock } from './editClock';
import { adoptGuestData } from './guestAdoption';
import { createHistoryEdits } from './historyEdits';
import { createLibraryDelivery } from './libraryDelivery';
import type { EditListeners, LibraryDependencies } from './libraryDependencies';
import { createLibraryEdits } from './libraryEdits';
import { createLibraryLists, NO_LISTS, type ProfileLists } from './libraryLists';
import { createLibraryPull, IDLE_PULL, type PullState } from './libraryPull';
import { createLibraryPush } from './libraryPush';
import { createSyncEventHandler, type SyncEmitters } from './librarySyncEvents';
import { createRequiredSnapshots } from './requiredSnapshots';
import { createSeriesMarkEdits } from './seriesMarkEdits';

type Edits = ReturnType<typeof createLibraryEdits> &
  ReturnType<typeof createHistoryEdits> &
  ReturnType<typeof createSeriesMarkEdits>;

export interface LibraryState extends ProfileLists, Edits, PullState {
  /** Syncs the profile at once. */
  pullLibrary(): void;
}

interface LibraryStoreServices extends SyncEmitters {
  storage: KeyValueStorage;
  clock: Clock;
  monotonicClock: Clock;
  sync: SyncService;
  guest: GuestSession;
  listeners: EditListeners;
  createEngine(getProfileId: () => string | null): SyncEngine;
  profileIds(): string[];
  isSignedIn(): boolean;
  subscribeAccessToken(listener: (isHeld: boolean) => void): Unsubscribe;
  /** `state` is "active" when the user returns to the app and "background" when they leave. */
  onAppStateChange(listener: (state: string) => void): Unsubscribe;
  backendOnline: Pick<BackendOnline, 'subscribe' | 'tryLater' | 'addUnsent'>;
  report(event: TelemetryEvent): void;
  historyLimit?: number;
}

/**
 * The active profile's library and history. Edits are shown and stored at once and sent right after; failed requests
 * wait in the profile's queues. Changes from other devices arrive through the sync engine.
 */
export function createLibraryStore(services: LibraryStoreServices) {
  const { storage, clock, monotonicClock, sync, guest, listeners, isSignedIn, report } = services;
  let engine: SyncEngine | null = null;

  const lists = createLibraryLists(storage, clock, (shown) => store.setState(shown), services.historyLimit);
  const queues = createLibraryQueues(storage, monotonicClock);
  const accountProfileId = () => serverProfileId(lists.loadedId());
  const snapshots = createRequiredSnapshots({ storage, clock: monotonicClock, queues }, () => pull.pull());
  const dependencies: LibraryDependencies = {
    lists,
    queues,
    snapshots,
    sync,
    listeners,
    storage,
    clock,
    monotonicClock,
    dates: createEditClock(clock, storage, lists),
    accountProfileId,
  };
  // A function, since `pull` is created last: it needs `delivery` and `push`.
  const retryLater = () => pull.retryLater();
  const delivery = createLibraryDelivery(dependencies, retryLater);
  const push = createLibraryPush(dependencies, delivery, { retryLater, pullAtOnce: () => pull.pullAtOnce() });
  const handleSyncEvent = createSyncEventHandler(dependencies, {
    ...services,
    activeProfileId: lists.loadedId,
    pull: () => pull.pull(),
    pullRevisions: async () => engine?.pullRevisions(),
  });
  const pull = createLibraryPull(dependencies, {
    delivery,
    push,
    engine: () => engine,
    backendOnline: services.backendOnline,
    show: (state) => store.setState(state),
    report,
  });

  const libraryEdits = createLibraryEdits(dependencies, push, delivery);
  const historyEdits = createHistoryEdits(dependencies, delivery);
  const store = createStore<LibraryState>(() => ({
    ...NO_LISTS,
    ...IDLE_PULL,
    isNeverSynced: false,
    pullLibrary: pull.pullAtOnce,
    ...libraryEdits,
    ...historyEdits,
    ...createSeriesMarkEdits(dependencies, libraryEdits, historyEdits),
  }));

  function takeOverGuestData(profileId: string): void {
    // Loads this profile's settings before any other's, since the guest's choices go to the first profile loaded.
    loadSettingsForProfile(profileId, storage);
    lists.load(profileId);
    adoptGuestData(dependencies, profileId);
    guest.clearData();
  }

  /** A guest's data goes to the new account's main profile, even if another one is opened first. */
  function setProfile(profileId: string | null, mainId = profileId): void {
    const before = lists.loadedId();
    if (profileId === before) return;
    push.cancel();
    pull.cancel();
    if (profileId && mainId && profileId !== GUEST_PROFILE_ID && guest.consumePendingAdoption()) {
      takeOverGuestData(mainId);
    }
    lists.load(profileId);
    if (!profileId) return;
    // `pull` sends only the active profile's queues, and the main profile may just have taken over a guest's data.
    if (profileId !== mainId) sendInactiveProfiles();
    pull.begin(before !== null);
  }

  function followSession(): void {
    if (isSignedIn() === (engine !== null)) return;
    engine?.disconnect();
    engine = null;
    if (!isSignedIn()) return;
    engine = services.createEngine(accountProfileId);
    engine.subscribe(handleSyncEvent);
    engine.connect();
    pull.pullAtOnce();
  }

  const unsentProfiles = () => services.profileIds().filter(queues.hasUnsent);

  /** Sends the queues of all profiles but the active one, which `pull` sends. */
  function sendInactiveProfiles(): void {
    if (!isSignedIn()) return;
    for (const id of unsentProfiles()) if (id !== accountProfileId()) void pull.deliverAll(id);
  }

  /** Syncs on sign-in, on reconnect and when the user returns. Returns a function that stops this. */
  function connect(): Unsubscribe {
    followSession();
    const ends = [
      services.subscribeAccessToken(followSession),
      services.onAppStateChange((state) => {
        if (state === 'active') pull.pull();
        if (state === 'background') void push.pushLocalChanges();
      }),
      services.backendOnline.subscribe(pull.resume),
      services.backendOnline.subscribe(sendInactiveProfiles),
      services.backendOnline.addUnsent({
        name: 'library',
        isThere: () => unsentProfiles().length > 0,
        send: () => Promise.all(unsentProfiles().map(pull.deliverAll)),
      }),
    ];
    return () => {
      for (const end of ends) end();
      push.cancel();
      pull.cancel();
      engine?.disconnect();
      engine = null;
    };
  }

  return { store, setProfile, connect };
}
