import { type ComponentRef, type RefObject, useEffect, useState } from 'react';
import type { View } from 'react-native';
import { onKeyboard } from '#/platform/input/keyboard';

/** How much of a view the keyboard covers, in whole units. */
export function keyboardOverlap(viewTop: number, viewHeight: number, keyboardTop: number): number {
  const covered = Math.round(viewTop + viewHeight - keyboardTop);
  return Number.isFinite(covered) ? Math.max(0, covered) : 0;
}

/** By how much a screen must pad its content so that the on-screen keyboard covers none of it; measured as it shows. */
export function useKeyboardOverlap(view: RefObject<ComponentRef<typeof View> | null>): number {
  const [overlap, setOverlap] = useState(0);
  useEffect(() => {
    let latest: symbol | undefined;
    const end = onKeyboard((keyboardTop) => {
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
