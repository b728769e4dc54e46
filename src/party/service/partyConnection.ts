import type { Clock } from '#/core/clock';
import { socketConnectReason } from '#/core/reports/failures';
import { createTimer } from '#/core/timer';
import { createListeners } from '#/platform/subscription';
import type { ConnectFailure, PartySocket, Send, SocketHandlers } from './partySocket';

const KEEPALIVE_MS = 25_000;
export const RESPONSE_TIMEOUT_MS = 8000;

export interface ConnectionServices {
  clock: Clock;
  getAccessToken(): string | null;
  createSocket(handlers: SocketHandlers): PartySocket;
  reportConnectFailure(reason: string, context: string): void;
}

interface Owner extends Pick<SocketHandlers, 'onConnect' | 'onEvent'> {
  isInParty(): boolean;
  onDisconnect(): void;
}

export const connectionError = (message: string, network = true): Error =>
  Object.assign(new Error(message), { network });

const errorOf = ({ message, type }: ConnectFailure): Error =>
  connectionError(
    message || 'Could not reach the server',
    type === 'TransportError' || /xhr poll error|websocket error|timeout/i.test(message),
  );

/** The signed-in user's party socket. It doesn't reconnect while the user watches alone. */
export function createPartyConnection(services: ConnectionServices, owner: Owner) {
  const { clock, getAccessToken } = services;
  const keepAlive = createTimer(clock);
  const attemptEnded = createListeners<[failure?: Error]>('WatchParty');
  let socket: PartySocket | null = null;
  let playbackActive = false;
  let suspendedForPlayback = false;

  const isConnected = () => socket?.isConnected() ?? false;
  const send: Send = (event, ...values) => socket?.send(event, ...values);

  function suspendIfAlone(): void {
    if (!playbackActive || owner.isInParty() || isConnected()) return;
    suspendedForPlayback = true;
    socket?.close();
  }

  const handlers: SocketHandlers = {
    handshake: () => ({ token: getAccessToken() ?? '', platform: 'mobile' }),
    onEvent: owner.onEvent,
    onConnect() {
      console.log('[WatchParty] Connected');
      keepAlive.repeat(KEEPALIVE_MS, () => send('keepalive'));
      owner.onConnect();
      attemptEnded.emit();
    },
    onDisconnect(reason) {
      console.log('[WatchParty] Disconnected:', reason);
      keepAlive.cancel();
      owner.onDisconnect();
    },
    onFailure(failure, transport) {
      const { message, description } = failure;
      const described = description === undefined ? '(no description)' : `description=${JSON.stringify(description)}`;
      console.warn('[WatchParty] connect_error:', message, described, `transport=${transport}`);
      const reason = socketConnectReason(message, description);
      const context = `party=${Number(owner.isInParty())} http=${typeof description === 'number' ? description : 0}`;
      if (reason !== 'auth') services.reportConnectFailure(reason, context);
      suspendIfAlone();
      attemptEnded.emit(errorOf(failure));
    },
  };

  function connect(): void {
    if (!getAccessToken() || isConnected()) return;
    socket ??= services.createSocket(handlers);
    socket.open();
  }

  return {
    send,
    connect,
    isConnected,
    hasSocket: () => socket !== null,

    ensureConnected(): void {
      if (!suspendedForPlayback || owner.isInParty()) connect();
    },

    async whenConnected(): Promise<void> {
      connect();
      if (!socket) throw connectionError('Could not open a connection');
      if (isConnected()) return;
      await new Promise<void>((resolve, reject) => {
        const settle = (failure?: Error) => {
          for (const end of ends) end();
          if (failure) reject(failure);
          else resolve();
        };
        const giveUp = () => settle(connectionError('Connection timeout'));
        const ends = [attemptEnded.add(settle), clock.after(RESPONSE_TIMEOUT_MS, giveUp)];
      });
    },

    setPlaybackActive(active: boolean): void {
      playbackActive = active;
      if (active) suspendIfAlone();
      else if (suspendedForPlayback) {
        suspendedForPlayback = false;
        connect();
      }
    },

    /** Closes the socket and drops unsent messages, which would otherwise be sent as the next user. */
    discard(): void {
      socket?.close();
      socket = null;
      attemptEnded.emit(connectionError('Could not open a connection'));
    },
  };
}

export type PartyConnection = ReturnType<typeof createPartyConnection>;
