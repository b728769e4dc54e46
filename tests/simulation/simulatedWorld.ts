import type { NetworkState } from '#/core/network';
import { createAccountReach } from '#/core/requests/accountReach';
import type { AuthService } from '#/core/session/authService';
import { createAuthStore } from '#/core/session/authStore';
import { GUEST_PROFILE_ID } from '#/core/session/guestProfile';
import { createGuestSession } from '#/core/session/guestSession';
import { createStorage } from '#/core/storage';
import { createLibraryStore } from '#/library/holder/libraryStore';
import { createSyncEngine } from '#/library/sync/syncEngine';
import { createSyncService } from '#/library/sync/syncService';
import type { OpenSyncSocket, SocketListeners } from '#/library/sync/syncSocket';
import type { AppStateValue } from '#/platform/device/appState';
import { createMemoryStore } from '#/platform/storage/store';
import { Refusal } from '../../backend/http/refusal';
import {
  createSimulatedAccount,
  createSimulatedClient,
  failureOf,
  type SimulatedAnswer,
  type SimulatedRequest,
} from './simulatedAccount';
import { createSimulatedTime, type Random } from './simulatedTime';

interface NetworkConditions {
  /** How likely a message gets lost on each of its ways, arrives twice, or takes up to half a minute. */
  lost: number;
  repeated: number;
  slow: number;
}

export const RELIABLE: NetworkConditions = { lost: 0, repeated: 0, slow: 0 };

interface DeviceOptions {
  isOnline?: boolean;
  historyLimit?: number;
}

export type SimulatedWorld = ReturnType<typeof createSimulatedWorld>;
export type SimulatedDevice = ReturnType<SimulatedWorld['addDevice']>;

/** One account, its devices and the network between them. */
export function createSimulatedWorld(random: Random) {
  const time = createSimulatedTime(Date.parse('2026-03-01T12:00:00.000Z'));
  const { clock } = time;
  let network = RELIABLE;
  const requests: SimulatedRequest[] = [];
  /** The status with which a request is refused; nothing to let the account answer. */
  let refuse: (request: SimulatedRequest) => number | undefined = () => undefined;
  const devices: { hear(event: string, payload: unknown): void; id: string }[] = [];

  const delay = () => (random.happens(network.slow) ? random.between(500, 25_000) : random.between(5, 80));
  const arrives = () => !random.happens(network.lost);

  const account = createSimulatedAccount(clock, (_accountId, event, payload, options) => {
    for (const device of devices) {
      if (device.id === options?.except) continue;
      for (let copies = random.happens(network.repeated) ? 2 : 1; copies > 0; copies--) {
        if (arrives()) clock.after(delay(), () => device.hear(event, payload));
      }
    }
  });

  /** Its clock may run ahead of the account's, or behind. Whoever starts with the guest profile has no account yet. */
  function addDevice(name: string, firstProfileId: string, aheadMs = 0, options: DeviceOptions = {}) {
    const now = () => clock.now() + aheadMs;
    const storage = createStorage(createMemoryStore());
    storage.setItem('kinzo.sync.deviceId', name);
    const guest = createGuestSession(storage);
    if (firstProfileId === GUEST_PROFILE_ID) guest.enter();
    let isOnline = options.isOnline ?? true;
    let profileId = firstProfileId;
    const settings: unknown[] = [];
    /** Of the app's present run on this device. */
    let app = startApp();

    function startApp() {
      let isOver = false;
      let isSignedIn = isOnline && !guest.isGuest();
      const tokenListeners = new Set<(isHeld: boolean) => void>();
      const networkListeners = new Set<(state: NetworkState) => void>();
      const appStateListeners = new Set<(state: AppStateValue) => void>();
      let socket: { listeners: SocketListeners; isConnected: boolean; drop(): void } | null = null;
      /** What the app waits for ends with the app. */
      const ownClock: typeof clock = {
        now,
        after: (ms, run) => clock.after(ms, () => !isOver && run()),
      };

      const send = (request: SimulatedRequest) =>
        new Promise<SimulatedAnswer>((resolve, reject) => {
          const back = (settle: () => void, ms = delay()) => ownClock.after(ms, settle);
          const fail = (error: unknown) => {
            reach.noteRequest(error instanceof Refusal);
            reject(failureOf(error));
          };
          if (!isOnline) return back(() => fail('offline'), 5);
          if (!arrives()) return back(() => fail('lost'), 30_000);
          const process = () => {
            requests.push(request);
            try {
              const status = refuse(request);
              if (status) throw new Refusal(status as 500, {});
              const answer = account.answer(name, request);
              const succeed = () => {
                reach.noteRequest(true);
                resolve(answer);
              };
              if (isOnline && arrives()) back(succeed);
              else back(() => fail('lost'), 30_000);
            } catch (error) {
              if (error instanceof TypeError) console.error(error);
              back(() => fail(error));
            }
          };
          clock.after(delay(), process);
          if (random.happens(network.repeated)) clock.after(delay(), process);
        });

      const api = createSimulatedClient(send);
      const listen =
        <Listener>(listeners: Set<Listener>) =>
        (listener: Listener) => {
          listeners.add(listener);
          return () => void listeners.delete(listener);
        };
      const ignore = async () => {};
      const reach = createAccountReach({
        clock: ownClock,
        watchNetwork: listen(networkListeners),
        subscribeAccessToken: listen(tokenListeners),
        onAppStateChange: listen(appStateListeners),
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
        ownClock.after(delay(), () => {
          if (socket !== opened) return;
          if (!isOnline || !arrives()) return opened.drop();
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

      const { store, setProfile, connect } = createLibraryStore({
        storage,
        clock: ownClock,
        sync: createSyncService(api, ownClock),
        guest,
        listeners: {
          simkl: { markWatched: ignore, watchlistSync: ignore },
          tellTitleMarked: ignore,
          tellTitleForgotten: ignore,
        },
        createEngine: (getProfileId) =>
          createSyncEngine({
            api,
            storage,
            clock: ownClock,
            getProfileId,
            getUserId: () => 'account',
            getToken: async () => (isOnline ? 'token' : null),
            emitHandoff: () => {},
            noteConnected: reach.noteSocketConnected,
            openSocket,
          }),
        isSignedIn: () => isSignedIn,
        subscribeAccessToken: listen(tokenListeners),
        onAppStateChange: listen(appStateListeners),
        reach,
        emitAddonSync: ignore,
        emitSettingsSync: async ({ values }) => void settings.push(values),
        emitProfileSync: ignore,
        report: () => {},
        ...(options.historyLimit && { historyLimit: options.historyLimit }),
      });

      function signIn(): void {
        if (isSignedIn || !isOnline) return;
        isSignedIn = true;
        for (const listener of tokenListeners) listener(true);
      }
      const session = createAuthStore({
        storage,
        auth: {
          getStoredUser: () => null,
          storeUser: ignore,
          async register() {
            signIn();
            return { user: { id: 'account' } };
          },
        } as unknown as AuthService,
        wipeMediaServerSecrets: ignore,
      } as unknown as Parameters<typeof createAuthStore>[0]);

      setProfile(profileId);
      connect();
      reach.connect();
      return {
        store,
        setProfile,
        end: () => {
          isOver = true;
        },
        hear(event: string, payload: unknown): void {
          if (!isOver && socket?.isConnected) socket.listeners[event]?.(payload);
        },
        appState(state: AppStateValue): void {
          for (const listener of appStateListeners) listener(state);
        },
        networkChanged(): void {
          for (const listener of networkListeners) listener({ isConnected: isOnline, isWifi: true });
          if (!isOnline) socket?.drop();
          if (!guest.isGuest()) signIn();
        },
        register: () => session.store.getState().register({ email: '', password: '', username: '' }),
      };
    }

    const device = {
      id: name,
      now,
      storage,
      /** What came of the account's settings, in order. */
      settings,
      profileId: () => profileId,
      library: () => app.store.getState(),
      isOnline: () => isOnline,
      hear: (event: string, payload: unknown) => app.hear(event, payload),
      appState: (state: AppStateValue) => app.appState(state),
      goOnline(next: boolean): void {
        if (next === isOnline) return;
        isOnline = next;
        app.networkChanged();
      },
      /** As when the battery ends: nothing gets saved on the way. */
      restart(): void {
        app.end();
        app = startApp();
      },
      /** A guest makes the account, whose first profile takes over what they gathered. */
      async signUp(nextProfileId: string): Promise<void> {
        await app.register();
        app.setProfile(null);
        profileId = nextProfileId;
        app.setProfile(nextProfileId);
      },
      show(nextProfileId: string): void {
        profileId = nextProfileId;
        app.setProfile(nextProfileId);
      },
    };
    devices.push(device);
    return device;
  }

  return {
    clock,
    account,
    requests,
    refuseWhen(next: typeof refuse): void {
      refuse = next;
    },
    addDevice,
    pass: time.pass,
    setNetwork(next: NetworkConditions): void {
      network = next;
    },
  };
}
