import { createListeners, type Unsubscribe } from '#/platform/subscription';

export interface Connectivity {
  /** Undefined if unknown. */
  isConnected: boolean | undefined;
  isInternetReachable: boolean | undefined;
  /** "wifi", "cellular", "ethernet", "none" or "unknown". */
  type: string;
}

export async function readConnectivity(): Promise<Connectivity> {
  const isConnected = navigator.onLine;
  // Desktop browsers don't report the connection type. "wifi" is assumed, since desktop networks are rarely metered.
  const type = (navigator as { connection?: { type?: string } }).connection?.type ?? 'wifi';
  return { isConnected, isInternetReachable: undefined, type: isConnected ? type : 'none' };
}

const changed = createListeners<[Connectivity]>('connectivity');
let watching = false;

export function onConnectivityChange(listener: (state: Connectivity) => void): Unsubscribe {
  if (!watching && typeof window !== 'undefined') {
    watching = true;
    const report = async () => changed.emit(await readConnectivity());
    window.addEventListener('online', report);
    window.addEventListener('offline', report);
  }
  return changed.add(listener);
}
