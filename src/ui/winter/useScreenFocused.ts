/*
 * Turns the navigator's focus and blur events into a value that React re-renders on.
 */
import { NavigationContext } from '@react-navigation/native';
import { useContext, useSyncExternalStore } from 'react';

/** Whether the enclosing screen is focused; true outside a navigator. */
export function useScreenFocused(): boolean {
  const navigation = useContext(NavigationContext);
  return useSyncExternalStore(
    (listener) => {
      const ends = [navigation?.addListener('focus', listener), navigation?.addListener('blur', listener)];
      return () => {
        // Outside a navigator both entries are undefined, and the optional call makes the cleanup
        // do nothing.
        for (const end of ends) end?.();
      };
    },
    () => navigation?.isFocused() ?? true,
  );
}
