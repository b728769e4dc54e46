import { type RefObject, useLayoutEffect, useRef } from 'react';
import { ignoreEarlyPresses } from '#/platform/input/earlyPresses';

/** As many as the highest window shows. */
const MOST_IN_SIGHT = 15;

/** For a list whose rows arrive one by one: it takes no press while those at its top have only just changed places. */
export function useSteadyPresses<Row>(
  list: RefObject<{ getScrollableNode(): unknown } | null>,
  rows: readonly Row[],
  keyOf: (row: Row) => string,
  holdsPlace = false,
): void {
  const lastKeys = useRef<readonly string[]>([]);
  useLayoutEffect(() => {
    const keys = rows.slice(0, MOST_IN_SIGHT).map(keyOf);
    const haveMoved = lastKeys.current.some((key, place) => key !== keys[place]);
    lastKeys.current = keys;
    // Without any row there may be no list.
    const view = haveMoved && !holdsPlace && list.current?.getScrollableNode();
    if (view) ignoreEarlyPresses(view);
  });
}
