import { useEffect, useLayoutEffect, useState } from 'react';
import { useWindowDimensions } from 'react-native';
import { nativeModules } from '#/platform/device/nativeModules';
import type { Unsubscribe } from '#/platform/subscription';

let hiderCount = 0;

/**
 * Hides the system bars until every caller has called its returned function. A browser enters full screen instead, but
 * the next episode stays in the window if the user has left full screen.
 */
export function hideSystemBars(isNextEpisode = false): Unsubscribe {
  if (++hiderCount === 1) nativeModules.KinzoSystemUi?.setPlayerImmersive(true, isNextEpisode);
  let isHeld = true;
  return () => {
    if (isHeld && --hiderCount === 0) nativeModules.KinzoSystemUi?.setPlayerImmersive(false);
    isHeld = false;
  };
}

/** Keeps full screen while one player replaces another, since browsers enter it only after a user action. */
export function useKeepFullScreen(): void {
  // A layout effect, since it must run before the previous player's cleanup, which shows the system bars again.
  useLayoutEffect(() => (hiderCount > 0 ? hideSystemBars() : undefined), []);
}

export const toggleFullScreen = (firstClickAt?: number): void =>
  nativeModules.KinzoSystemUi?.toggleFullScreen?.(firstClickAt);

/** Height of the system's navigation bar at the bottom, in pixels. Updated when the window changes. */
export function useBottomNavigationInset(): number {
  const { width, height } = useWindowDimensions();
  const [inset, setInset] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: queried again for every window size
  useEffect(() => {
    const result = nativeModules.KinzoSystemUi?.getBottomNavigationInset?.();
    if (result !== undefined && Number.isFinite(result)) setInset(result);
  }, [width, height]);
  return inset;
}
