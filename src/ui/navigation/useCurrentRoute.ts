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

/** The name of the screen on top, for hosts outside the navigator; nothing until it is ready. */
export const useCurrentRoute = () => useSyncExternalStore(subscribe, currentRoute);
