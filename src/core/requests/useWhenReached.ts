import { useEffect, useEffectEvent } from 'react';
import { accountReach } from './accountReach';

/** Calls back when the connection may be back, for a screen that could not load what it shows. */
export function useWhenReached(onReached: () => void): void {
  const tell = useEffectEvent(onReached);
  useEffect(() => accountReach.subscribe(() => tell()), []);
}
