import { useSyncExternalStore } from 'react';
import { resendCooldown } from './resendCooldown';

/** The remaining cooldown of one account, in seconds. */
export function useResendCooldown(account: string | undefined) {
  const key = account || 'signed-in';
  const secondsLeft = useSyncExternalStore(resendCooldown.subscribe, () => resendCooldown.secondsLeft(key));
  return { secondsLeft, start: (seconds: number) => resendCooldown.start(key, seconds) };
}
