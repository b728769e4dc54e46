import { createAddonService } from '#/addons/addonService';
import { createAddonListSync } from '#/addons/list/addonListSync';
import { createAddonStore } from '#/addons/list/addonStore';
import { DEFAULT_ADDON_SEEDS } from '#/addons/list/defaultAddonSeeds';
import type { Clock } from '#/core/clock';
import { type NetworkState, onNetworkReturn } from '#/core/network';
import { createBackendOnline } from '#/core/requests/backendOnline';
import type { AuthService } from '#/core/session/authService';
import { createAuthStore } from '#/core/session/authStore';
import type { GuestSession } from '#/core/session/guestSession';
import { createSettingsStore } from '#/core/settings/settingsStore';
import { createSettingsSync } from '#/core/settings/settingsSync';
import type { KeyValueStorage } from '#/core/storage';
import type { AddonSyncEvent, SettingsSyncEvent } from '#/core/syncBuses';
import { createLibraryStore } from '#/library/store/libraryStore';
import { createSyncEngine } from '#/library/sync/syncEngine';
import { createSyncService } from '#/library/sync/syncService';
import type { OpenSyncSocket, SocketListeners } from '#/library/sync/syncSocket';
import type { AppStateValue } from '#/platform/device/appState';
import { HttpError } from '../../backend/http/httpError';
import { createSimulatedClient, failureOf, type SimulatedRequest, type SimulatedResponse } from './simulatedAccount';

interface Surroundings {
  storage: KeyValueStorage;
  clock: Clock;
  monotonicClock: Clock;
  guest: GuestSession;
  isOnline(): boolean;
  /** Resolves after the simulated network delay. */
  send(request: SimulatedRequest): Promise<SimulatedResponse>;
  /** Reports after a delay whether a server can be reached. */
  connect(onResult: (isReachable: boolean) => void): void;
  historyLimit?: number;
}

const USER = { id: 'account', email: 'anna@example.org' };
const PLAYER_HEIGHT = 400;

function createBus<Event>() {
  const listeners = new Set<(event: Event) => unknown>();
  return {
    listen: (listener: (event: Event) => unknown) => {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    async emit(event: Event): Promise<void> {
      await Promise.all([...listeners].map((listener) => listener(event)));
    },
  };
}

/** A run of the app, limited to what concerns the account. `end` cancels its timers. */
export function startSimulatedApp(surroundings: Surroundings, firstProfileId: string) {
  const { storage, clock, monotonicClock, guest, isOnline, historyLimit } = surroundings;
  let isSignedIn = isOnline() && !guest.isGuest();
  let sessions = 0;
  const tokens = createBus<boolean>();
  const network = createBus<NetworkState>();
  const appStates = createBus<AppStateValue>();
  const addonEvents = createBus<AddonSyncEvent>();
  const settingsEvents = createBus<SettingsSyncEvent>();
  const ignore = async () => {};
  const sentToSimkl: unknown[] = [];
  const emitSimkl = async (write: unknown) => {
    if (!(await new Promise(surroundings.connect))) throw failureOf('lost');
    sentToSimkl.push(write);
  };
  let socket: { listeners: SocketListeners; isConnected: boolean; drop(): void } | null = null;

  const backendOnline = createBackendOnline({
    clock: monotonicClock,
    onNetworkReturn: (listener) => onNetworkReturn(listener, network.listen),
    subscribeAccessToken: tokens.listen,
    onAppStateChange: appStates.listen,
  });
  const api = createSimulatedClient(async (request) => {
    try {
      const response = await surroundings.send(request);
      backendOnline.noteRequest(true);
      return response;
    } catch (error) {
      backendOnline.noteRequest(error instanceof HttpError);
      throw failureOf(error);
    }
  });

  const openSocket: OpenSyncSocket = (_auth, listeners, onEnd) => {
    const opened = {
      listeners,
      isConnected: false,
      drop() {
        if (socket !== opened) return;
        socket = null;
        onEnd(false);
      },
    };
    socket = opened;
    surroundings.connect((isReachable) => {
      if (socket !== opened) return;
      if (!isReachable) return opened.drop();
      opened.isConnected = true;
      listeners.connect?.(undefined);
    });
    return {
      isConnected: () => opened.isConnected,
      send: () => {},
      close: () => {
        if (socket === opened) socket = null;
      },
    };
  };

  function signIn(): void {
    if (isSignedIn || !isOnline()) return;
    isSignedIn = true;
    void tokens.emit(true);
  }

  const session = createAuthStore({
    storage,
    auth: {
      getStoredUser: () => (guest.isGuest() ? null : USER),
      storeUser: ignore,
      async register() {
        sessions += 1;
        signIn();
        return { user: USER };
      },
    } as unknown as AuthService,
    wipeMediaServerSecrets: ignore,
  } as unknown as Parameters<typeof createAuthStore>[0]);

  const settings = createSettingsStore(
    {
      storage,
      clock,
      backendOnline,
      sync: createSettingsSync(api, () => PLAYER_HEIGHT),
      currentSession: () => sessions,
      subscribeSettingsSync: settingsEvents.listen,
      playerHeight: () => PLAYER_HEIGHT,
      setTelemetryDisabled: ignore,
      registerSecretBases: ignore,
      setActiveMediaServers: ignore,
    },
    firstProfileId,
  );

  const addons = createAddonStore({
    service: createAddonService({
      storage,
      async http(url: string) {
        const seed = DEFAULT_ADDON_SEEDS.find(({ manifestUrl }) => manifestUrl === url);
        return { data: seed?.manifest, headers: {} };
      },
      getGeoCountry: async () => undefined,
      reportFailure: ignore,
    } as unknown as Parameters<typeof createAddonService>[0]),
    sync: createAddonListSync(api, clock),
    account: session.store,
    settings: settings.store,
    subscribeAddonSync: addonEvents.listen,
    clock,
    backendOnline,
  });

  const library = createLibraryStore({
    storage,
    clock,
    monotonicClock,
    sync: createSyncService(api, clock),
    guest,
    listeners: {
      simkl: { markWatched: emitSimkl, watchlistSync: emitSimkl },
      emitTitleMarked: ignore,
      emitHistoryRemoved: ignore,
    },
    createEngine: (getProfileId) =>
      createSyncEngine({
        api,
        storage,
        clock: monotonicClock,
        getProfileId,
        getUserId: () => USER.id,
        getToken: async () => (isOnline() ? 'token' : null),
        emitHandoff: () => {},
        noteConnected: backendOnline.noteSocketConnected,
        openSocket,
      }),
    // Profiles that were open on this device. Only these can have unsent changes.
    profileIds: () => storage.getAllKeys().flatMap((key) => /^watched_index_(.+)/.exec(key)?.[1] ?? []),
    isSignedIn: () => isSignedIn,
    subscribeAccessToken: tokens.listen,
    onAppStateChange: appStates.listen,
    backendOnline,
    emitAddonSync: addonEvents.emit,
    emitSettingsSync: settingsEvents.emit,
    emitProfileSync: ignore,
    report: () => {},
    ...(historyLimit && { historyLimit }),
  });

  library.setProfile(firstProfileId);
  backendOnline.connect();
  settings.connect();
  addons.connect();
  library.connect();

  function show(profileId: string | null, mainId = profileId): void {
    settings.setProfile(profileId);
    library.setProfile(profileId, mainId);
  }

  return {
    library: library.store,
    settings: settings.store,
    addons: addons.store,
    sentToSimkl,
    show,
    receive(event: string, payload: unknown): void {
      if (socket?.isConnected) socket.listeners[event]?.(payload);
    },
    appState: (state: AppStateValue) => void appStates.emit(state),
    networkChanged(): void {
      void network.emit({ isConnected: isOnline(), isWifi: true });
      if (!isOnline()) socket?.drop();
      if (!guest.isGuest()) signIn();
    },
    /** Creates an account as a guest. Its main profile takes over the guest's data. */
    async signUp(profileId: string, mainId: string): Promise<void> {
      await session.store.getState().register({ email: '', password: '', username: '' });
      show(null);
      show(profileId, mainId);
    },
  };
}
