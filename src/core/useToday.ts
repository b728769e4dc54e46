import { useSyncExternalStore } from 'react';
import { onAppStateChange } from '#/platform/device/appState';
import type { Unsubscribe } from '#/platform/subscription';
import { localDayKey, msUntilNextLocalMidnight } from './values/times';

/** Timers rest while a device sleeps, so the day is also read when the app comes back. */
function watchDay(onChange: () => void): Unsubscribe {
  let timer: ReturnType<typeof setTimeout>;
  const wait = () => {
    timer = setTimeout(() => {
      onChange();
      wait();
    }, msUntilNextLocalMidnight(new Date()) + 1000);
  };
  wait();
  const end = onAppStateChange((state) => state === 'active' && onChange());
  return () => {
    end();
    clearTimeout(timer);
  };
}

/** The local day. Whoever shows it is drawn anew when it ends. */
export const useToday = (): string => useSyncExternalStore(watchDay, () => localDayKey(new Date()));
