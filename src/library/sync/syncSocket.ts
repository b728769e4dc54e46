import type { Socket } from 'socket.io-client';
import { API_BASE_URL } from '#/core/constants';

export type SocketListeners = Readonly<Record<string, (payload: unknown) => void>>;

/** A connection on which the backend sends changes as they happen. */
export interface SyncSocket {
  isConnected(): boolean;
  send(event: string): void;
  close(): void;
}

/**
 * `onEnd` is called once, when the connection is lost or can't be opened. `wasRefused` is true if the backend closed it
 * during the handshake, as it does for an expired token.
 */
export type OpenSyncSocket = (
  auth: Record<string, unknown>,
  listeners: SocketListeners,
  onEnd: (wasRefused: boolean) => void,
) => SyncSocket;

export const syncSocketTo =
  (address: string): OpenSyncSocket =>
  (auth, listeners, onEnd) => {
    let socket: Socket | undefined;
    let isOver = false;

    function end(wasRefused: boolean): void {
      if (isOver) return;
      isOver = true;
      socket?.disconnect();
      onEnd(wasRefused);
    }

    function connect({ io }: typeof import('socket.io-client')): void {
      if (isOver) return;
      // Only the URL's origin is used, since socket.io would take a path for a namespace.
      const options = { forceNew: true, reconnection: false, transports: ['polling', 'websocket'], auth };
      socket = io(new URL(address).origin, options);
      let isWaiting = false;
      socket.io.on('open', () => {
        isWaiting = true;
      });
      socket.on('connect', () => {
        isWaiting = false;
      });
      for (const [event, listener] of Object.entries(listeners)) socket.on(event, listener);
      socket.on('disconnect', () => end(isWaiting));
      socket.on('connect_error', () => end(isWaiting));
    }

    // Loaded on demand, since the first screen doesn't need it.
    import('socket.io-client').then(connect, () => end(false));
    return {
      isConnected: () => socket?.connected ?? false,
      send: (event) => void socket?.emit(event),
      close() {
        isOver = true;
        socket?.disconnect();
      },
    };
  };

export const openSyncSocket = syncSocketTo(API_BASE_URL);
