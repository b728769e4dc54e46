import { useEffect, useState } from 'react';
import { useWindowDimensions } from 'react-native';
import { onVirtualKeyboardChange } from '#/platform/input/keyboard';

/** Height of the on-screen keyboard. 0 while it is hidden or `enabled` is false. */
export function useKeyboardHeight(enabled = true): number {
  const { height } = useWindowDimensions();
  const [topEdge, setTopEdge] = useState<number | null>(null);
  useEffect(() => {
    if (!enabled) return;
    const end = onVirtualKeyboardChange(setTopEdge);
    return () => {
      end();
      setTopEdge(null);
    };
  }, [enabled]);
  return topEdge === null ? 0 : Math.max(0, height - topEdge);
}
