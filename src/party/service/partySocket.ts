import type { Socket } from 'socket.io-client';
import type { EventPayload } from '../partyEvents';
import type { PartyClientEvents, PartyHandshake, PartyServerEvents } from '../partyProtocol';

export type Send = <Event extends keyof PartyClientEvents>(
  event: Event,
  ...values: Parameters<PartyClientEvents[Event]>
) => void;

export type ServerListeners = { [Event in keyof PartyServerEvents]?: (payload: EventPayload<Event>) => void };

export interface ConnectFailure {
  message: string;
  type?: string;
  /** The HTTP status of a failed poll. */
  description?: unknown;
}

export interface SocketHandlers {
  handshake(): PartyHandshake;
  onConnect(): void;
  onDisconnect(reason: string): void;
  onFailure(failure: ConnectFailure, transport: string): void;
  onEvent(event: string, payload: unknown): void;
}

/** Reconnects until it is closed. Messages that are sent offline wait for the next connection. */
export interface PartySocket {
  isConnected(): boolean;
  open(): void;
  close(): void;
  send: Send;
}

export function createPartySocket(address: string, handlers: SocketHandlers): PartySocket {
  let socket: Socket | undefined;
  let isWanted = false;
  let isBetweenAttempts = false;
  const unsent: [event: string, ...values: unknown[]][] = [];

  function create({ io }: typeof import('socket.io-client')): Socket {
    // Only the origin, since Socket.IO would treat a path in the URL as a namespace.
    const created = io(new URL(address).origin, {
      forceNew: true,
      autoConnect: false,
      transports: ['polling', 'websocket'],
      reconnectionDelay: 1000,
      reconnectionDelayMax: 20_000,
      auth: (give) => give(handlers.handshake()),
    });
    created.on('connect', handlers.onConnect);
    created.on('disconnect', handlers.onDisconnect);
    created.on('connect_error', (failure) => handlers.onFailure(failure, created.io.engine?.transport?.name ?? 'none'));
    for (const end of ['close', 'error'] as const) created.io.on(end, () => (isBetweenAttempts = true));
    created.io.on('reconnect_attempt', () => (isBetweenAttempts = false));
    created.onAny(handlers.onEvent);
    for (const message of unsent.splice(0)) created.emit(...message);
    return created;
  }

  return {
    isConnected: () => socket?.connected ?? false,
    open() {
      isWanted = true;
      // Loaded on demand, since the first screen doesn't need it.
      import('socket.io-client').then(
        (library) => {
          socket ??= create(library);
          if (!isWanted) return;
          // Retries now: the next attempt may be 20 s away, and the network may be back or a join may be waiting.
          if (isBetweenAttempts && !socket.connected) socket.disconnect();
          isBetweenAttempts = false;
          // Connecting twice would send two handshakes, and the backend closes such a connection.
          if (!socket.active) socket.connect();
        },
        () => handlers.onFailure({ message: '', type: 'TransportError' }, 'none'),
      );
    },
    close() {
      isWanted = false;
      socket?.disconnect();
    },
    send(event, ...values) {
      if (socket) socket.emit(event, ...values);
      else unsent.push([event, ...values]);
    },
  };
}
