import type { Clock } from '#/core/clock';
import { SOCKET_FIRST_DELAY_MS, SOCKET_LONGEST_DELAY_MS } from '#/core/requests/accountWaits';
import { deviceDelay } from '#/core/session/tokenRefresh';
import { createTimer } from '#/core/timer';
import type { OpenSyncSocket, SocketListeners, SyncSocket } from './syncSocket';

export interface SyncSocketServices {
  clock: Clock;
  openSocket: OpenSyncSocket;
  /** A token that the account takes, or null while none can be had. It may have refused the one before. */
  getToken(wasRefused: boolean): Promise<string | null>;
}

interface SyncSocketOptions extends SyncSocketServices {
  deviceId: string;
  /** What each handshake says besides the token. */
  auth: Record<string, unknown>;
  listeners: SocketListeners & { connect(): void };
}

/**
 * The live line to the account, opened anew whenever it ends. Each attempt brings a token that is still good, and the
 * delay grows until a line stands for longer than that.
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
    // Not all devices at once when the backend is back.
    timer.start(delay + (deviceDelay(deviceId) % delay), () => void open(wasRefused));
    delay = Math.min(delay * 2, SOCKET_LONGEST_DELAY_MS);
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
    /** Whether it has told all that happened since. */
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
