import { useEffect, useEffectEvent } from 'react';
import { backendOnline } from './backendOnline';

/** Calls `onOnline` when the backend may be reachable again, for screens that failed to load. */
export function useWhenOnline(onOnline: () => void): void {
  const handleOnline = useEffectEvent(onOnline);
  useEffect(() => backendOnline.subscribe(() => handleOnline()), []);
}
