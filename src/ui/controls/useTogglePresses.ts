import { type ComponentRef, type RefObject, useLayoutEffect, useRef } from 'react';
import type { View } from 'react-native';
import { ignoreEarlyPresses } from '#/platform/input/earlyPresses';

/** For a button whose next press takes back what the last one did: the second tap of two is still the same press. */
export function useTogglePresses(button: RefObject<ComponentRef<typeof View> | null>, isOn: boolean): void {
  const wasOn = useRef(isOn);
  useLayoutEffect(() => {
    if (wasOn.current === isOn) return undefined;
    wasOn.current = isOn;
    return ignoreEarlyPresses(button.current);
  }, [button, isOn]);
}
