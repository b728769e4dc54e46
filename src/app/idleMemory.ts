import type { AppStateValue } from '#/platform/device/appState';
import type { Unsubscribe } from '#/platform/subscription';

const IDLE_MS = 30_000;

interface IdleMemoryServices {
  onAppStateChange(listener: (state: AppStateValue) => void): Unsubscribe;
  onMemoryWarning(listener: () => void): Unsubscribe;
  clearImageMemory(): void;
}

/** Lets go of pictures when the app has been out of sight for a while, and at once when the system is short of memory. */
export function releaseMemoryWhenIdle(services: IdleMemoryServices): Unsubscribe {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const ends = [
    services.onAppStateChange((state) => {
      clearTimeout(timer);
      if (state !== 'active') timer = setTimeout(services.clearImageMemory, IDLE_MS);
    }),
    services.onMemoryWarning(() => {
      clearTimeout(timer);
      services.clearImageMemory();
    }),
  ];
  return () => {
    clearTimeout(timer);
    for (const end of ends) end();
  };
}
