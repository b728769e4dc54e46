import { useSyncExternalStore } from 'react';
import { navigationRef } from './navigationRef';

function subscribe(onChange: () => void) {
  const ends = [navigationRef.addListener('ready', onChange), navigationRef.addListener('state', onChange)];
  return () => {
    for (const end of ends) end();
  };
}

const currentRoute = (): string | undefined =>
  navigationRef.isReady() ? navigationRef.getCurrentRoute()?.name : undefined;

/** Name of the top screen, for components outside the navigator. Undefined until the navigator is ready. */
export const useCurrentRoute = () => useSyncExternalStore(subscribe, currentRoute);
