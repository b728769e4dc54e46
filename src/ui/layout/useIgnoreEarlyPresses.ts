import type { LegendListRef } from '@legendapp/list/react-native';
import { type RefObject, useLayoutEffect, useRef } from 'react';
import { ignoreEarlyPresses } from '#/platform/input/presses';

/** After a list's visible rows moved, ignores presses for a moment: they may be meant for the row that was there. */
export function useIgnoreEarlyPresses<Row>(
  list: RefObject<LegendListRef | null>,
  rows: readonly Row[],
  keyOf: (row: Row) => string,
  holdsPlace = false,
): void {
  const lastRows = useRef(rows);
  useLayoutEffect(() => {
    const lastVisible = list.current?.getState().end ?? -1;
    const isInPlace = (row: Row, index: number) => index in rows && keyOf(row) === keyOf(rows[index]!);
    const haveMoved = !lastRows.current.slice(0, lastVisible + 1).every(isInPlace);
    lastRows.current = rows;
    if (haveMoved && !holdsPlace) ignoreEarlyPresses(list.current?.getScrollableNode());
  });
}
