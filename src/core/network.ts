import { type Connectivity, onConnectivityChange, readConnectivity } from '#/platform/device/connectivity';
import type { Unsubscribe } from '#/platform/subscription';

export interface NetworkState {
  isConnected: boolean;
  /** Wi-Fi or a cable, not metered mobile data. */
  isWifi: boolean;
}

/** An unknown state counts as connected, so that nothing is held up. */
export const ASSUMED_NETWORK: NetworkState = { isConnected: true, isWifi: true };

export function networkStateOf({ isConnected, isInternetReachable, type }: Connectivity): NetworkState {
  return {
    isConnected: isConnected !== false && isInternetReachable !== false,
    isWifi: type === 'wifi' || type === 'ethernet',
  };
}

export async function fetchNetworkState(read = readConnectivity): Promise<NetworkState> {
  try {
    return networkStateOf(await read());
  } catch {
    return ASSUMED_NETWORK;
  }
}

/** Calls `listener` with the current state, and again after every change. */
export function watchNetwork(listener: (state: NetworkState) => void): Unsubscribe {
  let changed = false;
  const end = onConnectivityChange((state) => {
    changed = true;
    listener(networkStateOf(state));
  });
  let ended = false;
  fetchNetworkState().then((state) => {
    if (!changed && !ended) listener(state);
  });
  return () => {
    ended = true;
    end();
  };
}

/** Calls `listener` each time a lost connection is back. */
export function onNetworkReturn(listener: () => void, watch = watchNetwork): Unsubscribe {
  let wasConnected = true;
  return watch(({ isConnected }) => {
    if (isConnected && !wasConnected) listener();
    wasConnected = isConnected;
  });
}
