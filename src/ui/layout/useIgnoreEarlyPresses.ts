import { type RefObject, useLayoutEffect, useRef } from 'react';
import { ignoreEarlyPresses } from '#/platform/input/earlyPresses';

/** The most rows that fit into a window. */
const MAX_VISIBLE_ROWS = 15;

/** After a list's top rows moved, ignores presses for a moment: they may be meant for the row that was there. */
export function useIgnoreEarlyPresses<Row>(
  list: RefObject<{ getScrollableNode(): unknown } | null>,
  rows: readonly Row[],
  keyOf: (row: Row) => string,
  holdsPlace = false,
): void {
  const lastKeys = useRef<readonly string[]>([]);
  useLayoutEffect(() => {
    const keys = rows.slice(0, MAX_VISIBLE_ROWS).map(keyOf);
    const haveMoved = lastKeys.current.some((key, index) => key !== keys[index]);
    lastKeys.current = keys;
    // The list may not be mounted if it has no rows.
    const view = haveMoved && !holdsPlace && list.current?.getScrollableNode();
    if (view) ignoreEarlyPresses(view);
  });
}
