import { API_BASE_URL } from '#/core/constants';

export type SocketListeners = Readonly<Record<string, (payload: unknown) => void>>;

/** A line to the account over which it tells news at once. It comes back by itself when it drops. */
export interface SyncSocket {
  isConnected(): boolean;
  send(event: string): void;
  close(): void;
}

/** `auth` is asked before each attempt to connect, since tokens do not last. */
export type OpenSyncSocket = (auth: () => Record<string, unknown>, listeners: SocketListeners) => SyncSocket;

export const openSyncSocket: OpenSyncSocket = (auth, listeners) => {
  let isClosed = false;
  // Loaded when it is first needed: the first screen does without it.
  const opening = import('socket.io-client').then(({ io }) => {
    if (isClosed) return undefined;
    // A path in the address would be taken for a namespace.
    const socket = io(new URL(API_BASE_URL).origin, {
      transports: ['polling', 'websocket'],
      reconnectionDelay: 1000,
      reconnectionDelayMax: 20_000,
      auth: (give) => give(auth()),
    });
    for (const [event, listener] of Object.entries(listeners)) socket.on(event, listener);
    return socket;
  });
  let socket: Awaited<typeof opening>;
  opening.then(
    (opened) => {
      socket = opened;
    },
    () => console.warn('[sync] the live line could not be opened'),
  );
  return {
    isConnected: () => socket?.connected ?? false,
    send: (event) => void socket?.emit(event),
    close() {
      isClosed = true;
      socket?.disconnect();
    },
  };
};
