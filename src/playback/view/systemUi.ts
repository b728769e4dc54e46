import { useEffect, useLayoutEffect, useState } from 'react';
import { useWindowDimensions } from 'react-native';
import { nativeModules } from '#/platform/device/nativeModules';
import type { Unsubscribe } from '#/platform/subscription';

let hiderCount = 0;

/** Hides the system's bars for a film, until everybody who asked for it has called the returned function. */
export function hideSystemBars(): Unsubscribe {
  if (++hiderCount === 1) nativeModules.KinzoSystemUi?.setPlayerImmersive(true);
  let isHeld = true;
  return () => {
    if (isHeld && --hiderCount === 0) nativeModules.KinzoSystemUi?.setPlayerImmersive(false);
    isHeld = false;
  };
}

/**
 * For what stands between two players: a browser gives the full screen only for a press, and nobody presses anything
 * between two episodes.
 */
export function useSystemBarsAsTheyAre(): void {
  // The player before lets go in an effect of its own, which comes after those of the layout.
  useLayoutEffect(() => (hiderCount > 0 ? hideSystemBars() : undefined), []);
}

export const toggleFullScreen = (): void => nativeModules.KinzoSystemUi?.toggleFullScreen?.();

/** Pixels that the system's navigation bar takes at the bottom; it moves when the window changes. */
export function useBottomNavigationInset(): number {
  const { width, height } = useWindowDimensions();
  const [inset, setInset] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: asked again for every size of the window
  useEffect(() => {
    const result = nativeModules.KinzoSystemUi?.getBottomNavigationInset?.();
    if (result !== undefined && Number.isFinite(result)) setInset(result);
  }, [width, height]);
  return inset;
}
