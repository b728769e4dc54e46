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
import { AT_REST, createLibraryPull, type PullState } from './libraryPull';
import { createLibraryPush } from './libraryPush';
import { createSyncEventHandler, type SyncEmitters } from './librarySyncEvents';
import { createSeriesMarkEdits } from './seriesMarkEdits';
import { createSnapshotNeed } from './snapshotNeed';

type Edits = ReturnType<typeof createLibraryEdits> &
  ReturnType<typeof createHistoryEdits> &
  ReturnType<typeof createSeriesMarkEdits>;

export interface LibraryState extends ProfileLists, Edits, PullState {}

interface LibraryStoreServices extends SyncEmitters {
  storage: KeyValueStorage;
  clock: Clock;
  monotonicClock: Clock;
  sync: SyncService;
  guest: GuestSession;
  listeners: EditListeners;
  /** Asked for the active profile each time it is needed. */
  createEngine(getProfileId: () => string | null): SyncEngine;
  /** Of all profiles of the account. */
  profileIds(): string[];
  isSignedIn(): boolean;
  subscribeAccessToken(listener: (isHeld: boolean) => void): Unsubscribe;
  /** Told "active" when the user comes back and "background" when they leave. */
  onAppStateChange(listener: (state: string) => void): Unsubscribe;
  reach: Pick<BackendOnline, 'subscribe' | 'tryLater' | 'addUnsent'>;
  report(event: TelemetryEvent): void;
  /** How many rows of a profile's history the device keeps. */
  historyLimit?: number;
}

/**
 * What the active profile saved, watched and took off its lists. Everything a person does shows and is stored at once;
 * the account hears of it right after, and what does not arrive waits in a queue of the profile. What other devices do
 * comes through the sync engine.
 */
export function createLibraryStore(services: LibraryStoreServices) {
  const { storage, clock, monotonicClock, sync, guest, listeners, isSignedIn, report } = services;
  let engine: SyncEngine | null = null;

  const lists = createLibraryLists(storage, clock, (shown) => store.setState(shown), services.historyLimit);
  const queues = createLibraryQueues(storage, monotonicClock);
  const accountProfileId = () => serverProfileId(lists.loadedId());
  const snapshots = createSnapshotNeed({ storage, clock: monotonicClock, queues }, () => pull.pull());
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
  // The pull is made last, of all the others.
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
    reach: services.reach,
    show: (state) => store.setState(state),
    report,
  });

  const libraryEdits = createLibraryEdits(dependencies, push, delivery);
  const historyEdits = createHistoryEdits(dependencies, delivery);
  const store = createStore<LibraryState>(() => ({
    ...NO_LISTS,
    ...AT_REST,
    ...libraryEdits,
    ...historyEdits,
    ...createSeriesMarkEdits(dependencies, libraryEdits, historyEdits),
  }));

  function takeOverGuestData(profileId: string): void {
    // What the guest chose goes to the profile whose settings are read first.
    loadSettingsForProfile(profileId, storage);
    lists.load(profileId);
    adoptGuestData(dependencies, profileId);
    guest.clearData();
  }

  /** What a guest had becomes the main profile's, whoever of the new account is shown first. */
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
    if (profileId !== mainId) sendForOthers();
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

  /** The pull sees to the profile that is shown. */
  function sendForOthers(): void {
    if (!isSignedIn()) return;
    for (const id of unsentProfiles()) if (id !== accountProfileId()) void pull.deliverAll(id);
  }

  /** Follows the account, the device's network and the user's presence until the answer is called. */
  function connect(): Unsubscribe {
    followSession();
    const ends = [
      services.subscribeAccessToken(followSession),
      services.onAppStateChange((state) => {
        if (state === 'active') pull.pull();
        if (state === 'background') void push.pushLocalChanges();
      }),
      services.reach.subscribe(pull.resume),
      services.reach.subscribe(sendForOthers),
      services.reach.addUnsent({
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
