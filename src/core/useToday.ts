import { useSyncExternalStore } from 'react';
import { currentAppState, onAppStateChange } from '#/platform/device/appState';
import type { Unsubscribe } from '#/platform/subscription';
import { isFresh } from './caching';
import { localDayKey, msUntilNextLocalMidnight } from './values/times';

const MINUTE_MS = 60_000;
const LONG_AWAY_MS = 60 * MINUTE_MS;

/**
 * Calls `onChange` every minute and when the app becomes active, to notice a new day. A timer for midnight isn't
 * enough: timers pause while the device sleeps, and the user may change the clock or travel.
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

/** The local day. The component renders again when it changes. */
export const useToday = (): string => useSyncExternalStore(watchDay, () => localDayKey(new Date()));

const timeZone = (): string => new Intl.DateTimeFormat().resolvedOptions().timeZone;

/** The device's time zone. The component renders again when it changes, since releases may then fall on other days. */
export const useTimeZone = (): string => useSyncExternalStore(watchDay, timeZone);

/** Calls `onReturn` while the app is visible: on a new day, in a new time zone, or after it was hidden for an hour. */
export function watchReturns(onReturn: () => void): Unsubscribe {
  const readDay = () => `${localDayKey(new Date())} ${timeZone()}`;
  let day = readDay();
  let seenAt = Date.now();
  return watchDay(() => {
    if (currentAppState() !== 'active') return;
    const isLater = readDay() !== day || !isFresh(seenAt, LONG_AWAY_MS, Date.now());
    day = readDay();
    seenAt = Date.now();
    if (isLater) onReturn();
  });
}
