import { type Connectivity, onConnectivityChange, readConnectivity } from '#/platform/device/connectivity';
import type { Unsubscribe } from '#/platform/subscription';

export interface NetworkState {
  isConnected: boolean;
  /** Wi-Fi or a cable: nobody pays by the gigabyte. */
  isWifi: boolean;
}

/** What can't be told counts as connected, so that work goes ahead rather than stalls. */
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

/** Told the state now and after every change. */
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

/** Told each time that a lost connection is back. */
export function onNetworkReturn(listener: () => void, watch = watchNetwork): Unsubscribe {
  let wasConnected = true;
  return watch(({ isConnected }) => {
    if (isConnected && !wasConnected) listener();
    wasConnected = isConnected;
  });
}
