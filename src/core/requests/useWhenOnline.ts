import { useEffect, useEffectEvent } from 'react';
import { backendOnline } from './backendOnline';

/** Calls back when the connection may be back, for a screen that could not load what it shows. */
export function useWhenOnline(onReached: () => void): void {
  const emit = useEffectEvent(onReached);
  useEffect(() => backendOnline.subscribe(() => emit()), []);
}
