import type { Clock } from '#/core/clock';
import { SOCKET_FIRST_DELAY_MS, SOCKET_MAX_DELAY_MS } from '#/core/requests/retryDelays';
import { deviceJitterMs } from '#/core/session/tokenRefresh';
import { createTimer } from '#/core/timer';
import type { OpenSyncSocket, SocketListeners, SyncSocket } from './syncSocket';

export interface SyncSocketServices {
  clock: Clock;
  openSocket: OpenSyncSocket;
  /** Resolves to null while no valid token is available. `wasRefused`: the backend has refused the last one. */
  getToken(wasRefused: boolean): Promise<string | null>;
}

interface SyncSocketOptions extends SyncSocketServices {
  deviceId: string;
  /** Sent with each handshake, besides the token. */
  auth: Record<string, unknown>;
  listeners: SocketListeners & { connect(): void };
}

/**
 * A socket to the backend that reconnects whenever it closes, each time with a valid token. The delay doubles until a
 * connection lasts longer than the delay.
 */
export function createSyncSocket({ clock, openSocket, getToken, deviceId, auth, listeners }: SyncSocketOptions) {
  const timer = createTimer(clock);
  let socket: SyncSocket | null = null;
  let isWanted = false;
  let delay = SOCKET_FIRST_DELAY_MS;
  let connectedAt = Number.POSITIVE_INFINITY;

  function openLater(wasRefused: boolean): void {
    if (clock.now() - connectedAt > delay) delay = SOCKET_FIRST_DELAY_MS;
    connectedAt = Number.POSITIVE_INFINITY;
    // Each device adds its own delay, so that not all reconnect at once after an outage.
    timer.start(delay + (deviceJitterMs(deviceId) % delay), () => void open(wasRefused));
    delay = Math.min(delay * 2, SOCKET_MAX_DELAY_MS);
  }

  async function open(wasRefused: boolean): Promise<void> {
    const token = await getToken(wasRefused);
    if (!isWanted) return;
    if (!token) return openLater(wasRefused);
    const connect = () => {
      connectedAt = clock.now();
      listeners.connect();
    };
    socket = openSocket({ token, ...auth }, { ...listeners, connect }, (isRefused) => {
      socket = null;
      if (isWanted) openLater(isRefused);
    });
  }

  return {
    isConnected: () => socket?.isConnected() ?? false,
    /** Whether the socket has been connected since `at`, so that no later change was missed. */
    isLiveSince: (at: number) => connectedAt <= at,
    send: (event: string) => socket?.send(event),
    open(): void {
      if (isWanted) return;
      isWanted = true;
      void open(false);
    },
    close(): void {
      isWanted = false;
      timer.cancel();
      connectedAt = Number.POSITIVE_INFINITY;
      socket?.close();
      socket = null;
    },
  };
}
