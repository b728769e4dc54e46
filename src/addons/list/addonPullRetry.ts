import type { AppStateValue } from '#/platform/device/appState';
import type { Connectivity } from '#/platform/device/connectivity';
import type { Unsubscribe } from '#/platform/subscription';

const ADDON_PULL_RETRY_DELAYS_MS: readonly number[] = [2000, 6000, 15_000, 40_000];

function addonPullRetryDelayMs(attempt: number): number {
  const last = ADDON_PULL_RETRY_DELAYS_MS.length - 1;
  const step = Number.isFinite(attempt) ? Math.min(Math.max(Math.floor(attempt), 0), last) : 0;
  return ADDON_PULL_RETRY_DELAYS_MS[step]!;
}

export interface PullRetryServices {
  /** Whether it succeeded. */
  pull(): Promise<boolean>;
  onConnectivityChange(listener: (state: Connectivity) => void): Unsubscribe;
  onAppStateChange(listener: (state: AppStateValue) => void): Unsubscribe;
}

/**
 * Pulls again and again, ever more rarely, and at once when the network returns or the user comes back to the app.
 * Goes on until the answer is called.
 */
export function startPullRetry({ pull, onConnectivityChange, onAppStateChange }: PullRetryServices): Unsubscribe {
  let attempts = 0;
  let isEnded = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let wasOnline = true;

  async function run(): Promise<void> {
    clearTimeout(timer);
    timer = undefined;
    if (!(await pull()) && !isEnded) schedule();
  }

  function schedule(): void {
    timer = setTimeout(() => {
      attempts += 1;
      void run();
    }, addonPullRetryDelayMs(attempts));
  }

  /** Nothing to hurry while a pull is under way. */
  const hurry = () => timer !== undefined && void run();

  const ends = [
    onConnectivityChange(({ isConnected, isInternetReachable }) => {
      const isOnline = isConnected !== false && isInternetReachable !== false;
      if (isOnline && !wasOnline) hurry();
      wasOnline = isOnline;
    }),
    onAppStateChange((state) => {
      if (state === 'active') hurry();
    }),
  ];
  schedule();
  return () => {
    isEnded = true;
    clearTimeout(timer);
    for (const end of ends) end();
  };
}
