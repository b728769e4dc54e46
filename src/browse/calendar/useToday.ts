import { useEffect, useState } from 'react';
import { localDayKey } from '#/core/values/times';
import { onAppStateChange } from '#/platform/device/appState';
import { useScreenFocused } from '#/ui/winter/useScreenFocused';
import { msUntilNextLocalMidnight } from './calendarAgenda';

/** The local day. Timers rest while a device sleeps, so it is also read whenever the screen comes back. */
export function useToday(): string {
  const [today, setToday] = useState(() => localDayKey(new Date()));
  const isFocused = useScreenFocused();
  useEffect(() => {
    if (!isFocused) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const read = () => {
      const now = new Date();
      setToday(localDayKey(now));
      clearTimeout(timer);
      timer = setTimeout(read, msUntilNextLocalMidnight(now) + 1000);
    };
    read();
    const end = onAppStateChange((state) => state === 'active' && read());
    return () => {
      end();
      clearTimeout(timer);
    };
  }, [isFocused]);
  return today;
}
