import type { Clock } from '#/core/clock';
import { GUEST_PROFILE_ID } from '#/core/session/guestProfile';
import { createGuestSession } from '#/core/session/guestSession';
import { createStorage } from '#/core/storage';
import type { AppStateValue } from '#/platform/device/appState';
import { createMemoryStore } from '#/platform/storage/store';
import { HttpError } from '../../backend/http/httpError';
import { createSimulatedAccount, type SimulatedRequest, type SimulatedResponse } from './simulatedAccount';
import { startSimulatedApp } from './simulatedApp';
import { createSimulatedTime, type Random } from './simulatedTime';

interface NetworkConditions {
  /** Probabilities that a message is lost in either direction, that it arrives twice, and that it takes up to 25 s. */
  lost: number;
  repeated: number;
  slow: number;
  /** Probability that a proxy responds with its own page. */
  intercepted: number;
  /** Probability that the backend refuses a request as overloaded. */
  refused: number;
}

export const RELIABLE_NETWORK: NetworkConditions = { lost: 0, repeated: 0, slow: 0, intercepted: 0, refused: 0 };

interface DeviceOptions {
  isOnline?: boolean;
  historyLimit?: number;
  /** Simulates an older app, whose requests don't say which properties of a title have changed. */
  sendsWholeTitles?: boolean;
}

function withWholeTitles(request: SimulatedRequest): SimulatedRequest {
  if (request.path !== '/sync/library') return request;
  const { library, ...rest } = request.body as { library: Record<string, unknown>[] };
  return { ...request, body: { ...rest, library: library.map((title) => ({ ...title, changed: undefined })) } };
}

export type SimulatedWorld = ReturnType<typeof createSimulatedWorld>;
export type SimulatedDevice = ReturnType<SimulatedWorld['addDevice']>;

export function createSimulatedWorld(random: Random, createAccount = createSimulatedAccount) {
  const time = createSimulatedTime(Date.parse('2026-03-01T12:00:00.000Z'));
  const { clock } = time;
  let network = RELIABLE_NETWORK;
  const requests: SimulatedRequest[] = [];
  /** Returns the status of a refused request, or undefined to process it. */
  let refuse: (request: SimulatedRequest) => number | undefined = () => undefined;
  const devices: { receive(event: string, payload: unknown): void; id: string }[] = [];

  const delay = () => (random.happens(network.slow) ? random.between(500, 25_000) : random.between(5, 80));
  const arrives = () => !random.happens(network.lost);

  const account = createAccount(clock, (_accountId, event, payload, options) => {
    for (const device of devices) {
      if (device.id === options?.except) continue;
      for (let copies = random.happens(network.repeated) ? 2 : 1; copies > 0; copies--) {
        if (arrives()) clock.after(delay(), () => device.receive(event, payload));
      }
    }
  });

  /**
   * The device's clock is `firstAheadMs` ahead of the account's. With the guest profile, the device has no account yet.
   */
  function addDevice(name: string, firstProfileId: string, firstAheadMs = 0, options: DeviceOptions = {}) {
    let aheadMs = firstAheadMs;
    const now = () => clock.now() + aheadMs;
    const storage = createStorage(createMemoryStore());
    storage.setItem('kinzo.sync.deviceId', name);
    const guest = createGuestSession(storage);
    if (firstProfileId === GUEST_PROFILE_ID) guest.enter();
    let isOnline = options.isOnline ?? true;
    let profileId = firstProfileId;

    /** `after` is the app's own timer function, so that no response arrives after the app has ended. */
    const send = (request: SimulatedRequest, after: Clock['after']) =>
      new Promise<SimulatedResponse>((resolve, reject) => {
        const back = (settle: () => void, ms = delay()) => void after(ms, settle);
        if (!isOnline) return back(() => reject('offline'), 5);
        if (random.happens(network.intercepted)) return back(() => reject('answered by something else'));
        if (!arrives()) return back(() => reject('lost'), 30_000);
        const process = () => {
          requests.push(request);
          try {
            const status = random.happens(network.refused) ? 503 : refuse(request);
            if (status) throw new HttpError(status as 500, {});
            const response = account.respond(name, request);
            if (isOnline && arrives()) back(() => resolve(response));
            else back(() => reject('lost'), 30_000);
          } catch (error) {
            if (error instanceof TypeError) console.error(error);
            back(() => reject(error));
          }
        };
        // Delivers settings only once, and not after the app has ended: they have no date by which the account could
        // recognise an older copy.
        if (request.path === '/sync/settings') return void after(delay(), process);
        clock.after(delay(), process);
        if (random.happens(network.repeated)) clock.after(delay(), process);
      });

    function startApp() {
      let isOver = false;
      const after: Clock['after'] = (ms, then) => clock.after(ms, () => !isOver && then());
      const surroundings = {
        storage,
        guest,
        clock: { now, after },
        monotonicClock: { now: clock.now, after },
        isOnline: () => isOnline,
        send: (request: SimulatedRequest) => send(options.sendsWholeTitles ? withWholeTitles(request) : request, after),
        connect: (onResult: (isReachable: boolean) => void) =>
          void after(delay(), () => onResult(isOnline && arrives())),
        historyLimit: options.historyLimit,
      };
      const end = () => {
        isOver = true;
      };
      return { ...startSimulatedApp(surroundings, profileId), end };
    }
    /** The current run of the app. */
    let app = startApp();

    const device = {
      id: name,
      sendsWholeTitles: options.sendsWholeTitles ?? false,
      now,
      storage,
      profileId: () => profileId,
      library: () => app.library.getState(),
      settings: () => app.settings.getState(),
      addons: () => app.addons.getState(),
      /** What the app has sent to Simkl since its last start. */
      sentToSimkl: () => app.sentToSimkl,
      isOnline: () => isOnline,
      setClock(next: number): void {
        aheadMs = next;
      },
      receive: (event: string, payload: unknown) => app.receive(event, payload),
      appState: (state: AppStateValue) => app.appState(state),
      goOnline(next: boolean): void {
        if (next === isOnline) return;
        isOnline = next;
        app.networkChanged();
      },
      /** Ends the app without saving, as if the battery had died, and starts it again. */
      restart(): void {
        app.end();
        app = startApp();
      },
      async signUp(firstProfileId: string, mainId = firstProfileId): Promise<void> {
        profileId = firstProfileId;
        await app.signUp(profileId, mainId);
      },
      show(nextProfileId: string): void {
        profileId = nextProfileId;
        app.show(nextProfileId);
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
