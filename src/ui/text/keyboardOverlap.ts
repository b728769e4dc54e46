import { type ComponentRef, type RefObject, useEffect, useState } from 'react';
import type { View } from 'react-native';
import { onVirtualKeyboardChange } from '#/platform/input/keyboard';

/** Height of the part of a view that the keyboard covers. */
export function keyboardOverlap(viewTop: number, viewHeight: number, keyboardTop: number): number {
  const covered = Math.round(viewTop + viewHeight - keyboardTop);
  return Number.isFinite(covered) ? Math.max(0, covered) : 0;
}

/** Bottom padding that keeps a screen's content clear of the on-screen keyboard. Measured when the keyboard opens. */
export function useKeyboardOverlap(view: RefObject<ComponentRef<typeof View> | null>): number {
  const [overlap, setOverlap] = useState(0);
  useEffect(() => {
    let latest: symbol | undefined;
    const end = onVirtualKeyboardChange((keyboardTop) => {
      const own = Symbol();
      latest = own;
      if (keyboardTop === null) setOverlap(0);
      else {
        view.current?.measureInWindow((_x, top, _width, height) => {
          if (latest === own) setOverlap(keyboardOverlap(top, height, keyboardTop));
        });
      }
    });
    return () => {
      latest = undefined;
      end();
    };
  }, [view]);
  return overlap;
}
