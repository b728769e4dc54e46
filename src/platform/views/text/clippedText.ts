import { type ComponentRef, type RefObject, useEffect, useRef, useState } from 'react';
import type { Text } from 'react-native';

/** Whether a text is truncated, updated when its size or content changes. */
export function useClippedText(): { ref: RefObject<ComponentRef<typeof Text> | null>; isClipped: boolean } {
  const ref = useRef<ComponentRef<typeof Text>>(null);
  const [isClipped, setClipped] = useState(false);
  useEffect(() => {
    const element = ref.current as HTMLElement | null;
    if (!element) return;
    const look = () =>
      setClipped(element.scrollWidth > element.clientWidth + 1 || element.scrollHeight > element.clientHeight + 1);
    const sizes = new ResizeObserver(look);
    sizes.observe(element);
    const words = new MutationObserver(look);
    words.observe(element, { characterData: true, childList: true, subtree: true });
    return () => {
      sizes.disconnect();
      words.disconnect();
    };
  }, []);
  return { ref, isClipped };
}
