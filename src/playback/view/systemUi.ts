import { useEffect, useState } from 'react';
import { useWindowDimensions } from 'react-native';
import { nativeModules } from '#/platform/device/nativeModules';

/** Hides the system's bars for a film, or brings them back. */
export function setPlayerImmersive(on: boolean): void {
  nativeModules.KinzoSystemUi?.setPlayerImmersive(on);
}

export const toggleFullScreen = (): void => nativeModules.KinzoSystemUi?.toggleFullScreen?.();

/** Pixels that the system's navigation bar takes at the bottom; it moves when the window changes. */
export function useBottomNavigationInset(): number {
  const { width, height } = useWindowDimensions();
  const [inset, setInset] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: asked again for every size of the window
  useEffect(() => {
    const answer = nativeModules.KinzoSystemUi?.getBottomNavigationInset?.();
    if (answer !== undefined && Number.isFinite(answer)) setInset(answer);
  }, [width, height]);
  return inset;
}
