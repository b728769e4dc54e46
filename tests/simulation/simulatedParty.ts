import { parse } from 'valibot';
import { createStore } from 'zustand/vanilla';
import type { ApiClient } from '#/core/requests/apiClient';
import type { SeatChoice } from '#/party/partyEvents';
import type { PartySettings } from '#/party/partyProtocol';
import { createWatchPartyStore } from '#/party/partyState';
import { shareablePoster } from '#/party/rules/shareablePoster';
import { createWatchPartyService } from '#/party/service/partyService';
import type { PartySocket, SocketHandlers } from '#/party/service/partySocket';
import { createListeners } from '#/platform/subscription';
import type { PlayerCommand, PlayerEngineState } from '#/playback/engineTypes';
import type { EngineName } from '#/playback/session/playerSession';
import { createTransport } from '#/player/controls/transport';
import { IN_SYNC, startPartySync } from '#/player/party/partySync';
import { createEngineLatencies } from '#/player/party/syncCore';
import type { Playback } from '#/player/playback';
import { HttpError } from '../../backend/http/httpError';
import { createParties } from '../../backend/party/parties';
import { NewRoom } from '../../backend/party/partyMessages';
import { createRandom, createSimulatedTime } from './simulatedTime';

const STEP_MS = 10;
const REPORT_MS = 250;
const DURATION = 5400;

export interface PartyDeviceOptions {
  engine?: EngineName;
  /** Network delay in each direction, to which up to `jitterMs` is added. */
  delayMs?: number;
  jitterMs?: number;
  clockAheadMs?: number;
  /** How late the page's timers run, as on a busy computer. */
  timersLateMs?: number;
  startMs?: number;
  seekMs?: number;
  /** The actual playback speed at a rate of 1. */
  pace?: number;
  /** The film's duration in seconds. */
  duration?: number;
}

/**
 * The backend's real rooms and the app's real party service, store and synchronisation, with simulated networks and
 * engines.
 */
export function createSimulatedParty(seed = 1) {
  const { clock, pass, sleep } = createSimulatedTime(1_800_000_000_000);
  const random = createRandom(seed);
  const bootedAt = clock.now();
  const monotonicNow = () => clock.now() - bootedAt;
  const userIds: string[] = [];
  const startBackend = () =>
    createParties(clock, {
      describe: (username) => ({ username, avatar: { color: 'red', icon: 'user', image: null } }),
      friendsOf: (userId) => userIds.filter((id) => id !== userId),
      isBlocked: () => false,
      showsActivity: () => true,
      progressOf: () => ({}),
    });
  let backend = startBackend();
  const drops = new Set<() => void>();
  const friendRequests = new Map<string, string[]>();

  /**
   * Delivers messages in order, loses those in transit when it disconnects, and queues new ones until it reconnects.
   */
  function createSocket(
    handlers: SocketHandlers,
    { delayMs = 30, jitterMs = 0 }: PartyDeviceOptions,
    network: { up: boolean },
    sessionId: string,
  ) {
    let line: ReturnType<typeof backend.connect> | null = null;
    let isWanted = false;
    let generation = 0;
    const queue: unknown[][] = [];
    const last = { up: 0, down: 0 };
    const wire = (value: unknown) => (value === undefined ? value : JSON.parse(JSON.stringify(value)));
    function carry(way: 'up' | 'down', run: () => void) {
      const own = generation;
      last[way] = Math.max(last[way] + 0.001, clock.now() + delayMs + random.next() * jitterMs);
      clock.after(last[way] - clock.now(), () => own === generation && line && run());
    }
    function send(event: unknown, ...values: unknown[]) {
      if (!line) return void queue.push([event, ...values]);
      const sent = values.map((value) =>
        typeof value === 'function' ? (response: unknown) => carry('down', () => value(wire(response))) : wire(value),
      );
      carry('up', () => line?.receive(event, ...sent));
    }
    function attempt() {
      if (line || !isWanted) return;
      if (!network.up) return void clock.after(3000, attempt);
      const own = generation;
      const emit = (event: string, payload?: unknown) => {
        if (own === generation) carry('down', () => handlers.onEvent(event, wire(payload)));
      };
      line = backend.connect({ userId: handlers.handshake().token, sessionId, emit });
      for (const [event, ...values] of queue.splice(0)) send(event, ...values);
      handlers.onConnect();
    }
    function drop(how: 'closed' | 'lost' | 'unnoticed' = 'lost') {
      const ended = line;
      if (!ended) return;
      line = null;
      if (how !== 'unnoticed') ended.end(how);
      generation += 1;
      handlers.onDisconnect(how);
      clock.after(1000, attempt);
    }
    const socket: PartySocket = {
      send,
      isConnected: () => line !== null,
      open() {
        isWanted = true;
        clock.after(0, attempt);
      },
      close() {
        isWanted = false;
        drop('closed');
      },
    };
    return { socket, drop };
  }

  /** An engine that starts and seeks with a delay, and reports its state every 250 ms. */
  function createEngine(options: PartyDeviceOptions, position: number) {
    const { engine = 'exo', startMs = 60, seekMs = 300, pace = 1, duration = DURATION } = options;
    const opening = { activeEngine: engine, paused: false, syncRate: 1, buffering: true, duration: 0, loaded: false };
    const store = createStore(() => opening as PlayerEngineState);
    const film = { position, starved: false, seeks: 0 };
    const seeks = createListeners<[{ exact?: boolean }]>('test');
    let [busyUntil, movesFrom] = [monotonicNow() + 800, 0];
    let tick = { position, at: 0 };
    const reportsAt = random.between(0, REPORT_MS / STEP_MS - 1);
    let steps = 0;
    (function step() {
      clock.after(STEP_MS, step);
      const now = monotonicNow();
      const { paused, syncRate, loaded } = store.getState();
      const buffering = film.starved || now < busyUntil;
      if (!paused && !buffering && now >= movesFrom) {
        film.position = Math.min(film.position + (STEP_MS / 1000) * syncRate * pace, duration);
      }
      if (buffering !== store.getState().buffering) store.setState({ buffering });
      if (steps++ % (REPORT_MS / STEP_MS) !== reportsAt || (!loaded && buffering)) return;
      tick = { position: film.position, at: now };
      const bufferedTime = Math.min(film.position + (buffering ? 0 : 30), duration);
      store.setState({ loaded: true, duration, hasRenderedFrame: true, time: film.position, bufferedTime });
    })();
    const playback = {
      store,
      onSeek: seeks.add,
      getPaused: () => store.getState().paused,
      getProgressTick: () => tick,
      getLivePosition() {
        const { paused, buffering, syncRate } = store.getState();
        return tick.position + (paused || buffering ? 0 : ((monotonicNow() - tick.at) / 1000) * syncRate);
      },
      sendCommand(command: PlayerCommand) {
        if (command.type === 'setSyncRate') store.setState({ syncRate: command.rate });
        else if (command.type === 'seek') {
          seeks.emit(command);
          Object.assign(film, { position: Math.min(command.time, duration), seeks: film.seeks + 1 });
          tick = { position: command.time, at: monotonicNow() };
          busyUntil = monotonicNow() + seekMs;
        } else {
          if (command.type === 'play' && store.getState().paused) movesFrom = monotonicNow() + startMs;
          store.setState({ paused: command.type === 'pause' });
        }
      },
    } as unknown as Playback;
    return { playback, film };
  }

  /** Adds a device. Calling it again with the same `userId` adds another device of that account. */
  function arrive(userId: string, options: PartyDeviceOptions = {}) {
    const sessionId = `session-${userIds.push(userId)}`;
    const network = { up: true };
    const { clockAheadMs = 0, timersLateMs = 0 } = options;
    const ownClock = {
      now: () => clock.now() + clockAheadMs,
      after: (ms: number, run: () => void) => clock.after(ms + timersLateMs, run),
    };
    const shown: string[] = [];
    const reports: string[] = [];
    let token = userId;
    let seatChoice: SeatChoice = 'stay';
    let drop: ReturnType<typeof createSocket>['drop'] = () => {};
    const post = async (_path: string, body: unknown) => {
      try {
        const caller = { accountId: token, sessionId, profileId: null };
        return { data: { data: backend.open(caller, parse(NewRoom, body)) } };
      } catch (error) {
        throw error instanceof HttpError ? { response: { status: error.status, data: error.body } } : error;
      }
    };
    const get = async (path: string) => {
      const requests = (friendRequests.get(token) ?? []).map((fromUsername) => ({ fromUsername }));
      const friends = userIds.map((id) => ({ userId: id, activities: backend.presence.activitiesOf(id) }));
      // A copy, since the data may change during the delay.
      const data = structuredClone(path === '/friends/requests' ? requests : friends);
      await new Promise<void>((resolve) => clock.after(2 * (options.delayMs ?? 30), resolve));
      return { data: { data } };
    };
    const service = createWatchPartyService({
      clock: ownClock,
      monotonicNow,
      api: { post, get } as unknown as ApiClient,
      getAccessToken: () => token,
      reportConnectFailure() {},
      shareablePoster,
      createSocket(handlers) {
        const made = createSocket(handlers, options, network, sessionId);
        drop = made.drop;
        drops.add(drop);
        return made.socket;
      },
    });
    const store = createWatchPartyStore({
      service,
      clock: ownClock,
      openLobby: () => shown.push('lobby'),
      showMessage(title, message, signal) {
        shown.push(`${title}: ${message}`);
        signal?.addEventListener('abort', () => shown.push(`closed: ${title}`));
      },
      askToEnd: () => shown.push('End the watch party?'),
      askToContinueHere(respond) {
        shown.push('in another party');
        respond(seatChoice);
      },
      showPartyStarting(title, signal) {
        shown.push(`starting: ${title}`);
        signal.addEventListener('abort', () => shown.push('no longer starting'));
      },
      showPartyEnded: ({ title, message }) => shown.push(`${title}: ${message}`),
    });
    const party = store.store;
    function signIn(id: string) {
      token = id;
      store.setUser({ id, username: id });
      service.connect();
    }
    store.connect();
    signIn(userId);

    return {
      state: party.getState,
      shown,
      reports,
      signIn,
      /** The user's choice if the account is already in another party. */
      choose(choice: SeatChoice) {
        seatChoice = choice;
      },
      setNetwork(up: boolean) {
        network.up = up;
        if (!up) drop();
      },
      /** Reconnects through another network. To the backend, the old connection still looks open. */
      switchNetwork: () => drop('unnoticed'),
      openPlayer(resumeAt = 0, episode = party.getState().media?.episode) {
        party.getState().setScreen('film');
        const { playback, film } = createEngine(options, resumeAt);
        const status = createStore(() => IN_SYNC);
        const transport = createTransport({ playback, clock, party: party.getState, showJump() {} });
        const report = (type: string, context: string) => reports.push(`${type} ${context}`);
        service.on('START_AT', transport.cancelResumeFallback);
        const showsRoomTitle = () => party.getState().media?.episode === episode;
        const latencies = createEngineLatencies();
        const close = startPartySync(
          { playback, party, service, clock: ownClock, monotonicNow, latencies, report, showsRoomTitle },
          status,
        );
        return { close, film, transport, status: status.getState, isPaused: playback.getPaused };
      },
    };
  }

  /** Advances the clock by whole seconds until the result arrives. */
  async function answered<Result>(asked: Promise<Result>): Promise<Result> {
    let isPending = true;
    asked.catch(() => {}).finally(() => (isPending = false));
    do await pass(1000);
    while (isPending);
    return asked;
  }

  return {
    pass,
    sleep,
    arrive,
    answered,
    async lobby(devices: [PartyDeviceOptions?, PartyDeviceOptions?] = [], rules: Partial<PartySettings> = {}) {
      const [host, guest] = [arrive('anna', devices[0]), arrive('ben', devices[1])];
      await pass(3000);
      const media = { imdbId: 'tt1', type: 'movie', title: 'Film' };
      const settings = { ...host.state().settings, ...rules };
      const code = (await answered(host.state().createRoom(media, { settings })))!;
      await answered(guest.state().joinRoom(code.toLowerCase()));
      return { host, guest, code };
    },
    askToBeFriends(fromUsername: string, userId: string) {
      friendRequests.set(userId, [...(friendRequests.get(userId) ?? []), fromUsername]);
      backend.presence.to(userId)('friend:request_received', { fromUsername });
    },
    /** Answers a friend request on another device of the user. */
    answerFriend(userId: string, fromUsername: string) {
      friendRequests.set(
        userId,
        friendRequests.get(userId)!.filter((name) => name !== fromUsername),
      );
      backend.presence.to(userId)('friend:list_changed');
    },
    restartBackend() {
      for (const drop of drops) drop();
      backend = startBackend();
    },
  };
}
