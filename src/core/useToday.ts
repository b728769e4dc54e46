import { useSyncExternalStore } from 'react';
import { currentAppState, onAppStateChange } from '#/platform/device/appState';
import type { Unsubscribe } from '#/platform/subscription';
import { isFresh } from './caching';
import { localDayKey, msUntilNextLocalMidnight } from './values/times';

const MINUTE_MS = 60_000;
const LONG_AWAY_MS = 60 * MINUTE_MS;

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

const timeZone = (): string => new Intl.DateTimeFormat().resolvedOptions().timeZone;

/** In another one, releases may fall on other days. */
export const useTimeZone = (): string => useSyncExternalStore(watchDay, timeZone);

/** Tells whoever has the app in sight of another day or time zone, and that nobody has looked for an hour or more. */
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
