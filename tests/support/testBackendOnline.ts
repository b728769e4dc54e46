import { systemClock } from '#/core/clock';
import { type NetworkState, onNetworkReturn } from '#/core/network';
import { createBackendOnline } from '#/core/requests/backendOnline';
import { createListeners } from '#/platform/subscription';

/** A real `createBackendOnline` with fake timers and a simulated network. */
export function createTestBackendOnline() {
  const clock = { ...systemClock, now: () => Date.now() };
  const network = createListeners<[NetworkState]>('test');
  const ignore = () => () => {};
  const onReturn = (listener: () => void) => onNetworkReturn(listener, network.add);
  const backendOnline = createBackendOnline({
    clock,
    onNetworkReturn: onReturn,
    subscribeAccessToken: ignore,
    onAppStateChange: ignore,
  });
  const setOnline = (isConnected: boolean) => network.emit({ isConnected, isWifi: true });
  return {
    services: { clock, backendOnline },
    onNetworkReturn: onReturn,
    connect: backendOnline.connect,
    setOnline,
    backOnline() {
      setOnline(false);
      setOnline(true);
    },
  };
}
