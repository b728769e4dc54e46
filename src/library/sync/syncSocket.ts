import type { Socket } from 'socket.io-client';
import { API_BASE_URL } from '#/core/constants';

export type SocketListeners = Readonly<Record<string, (payload: unknown) => void>>;

/** One connection to the account, over which it tells changes at once. */
export interface SyncSocket {
  isConnected(): boolean;
  send(event: string): void;
  close(): void;
}

/**
 * `onEnd` is told once when the connection is lost or can't be had, and whether the account hung up on the handshake, as
 * it does on a token that ran out.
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
      // A path in the address would be taken for a namespace.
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

    // Loaded when it is first needed: the first screen does without it.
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
