import { useSyncExternalStore } from 'react';
import { onAppStateChange } from '#/platform/device/appState';
import type { Unsubscribe } from '#/platform/subscription';
import { localDayKey, msUntilNextLocalMidnight } from './values/times';

const MINUTE_MS = 60_000;

/**
 * Timers rest while a device sleeps, and a window that was in sight before is not told that it is again. People also set
 * another time or travel. So the day is read every minute, and when the app comes back.
 */
export function watchDay(onChange: () => void): Unsubscribe {
  let timer: ReturnType<typeof setTimeout>;
  const wait = () => {
    const untilNextDay = msUntilNextLocalMidnight(new Date()) + 1000;
    timer = setTimeout(
      () => {
        onChange();
        wait();
      },
      Math.min(untilNextDay, MINUTE_MS),
    );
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
