import type { LegendListRef } from '@legendapp/list/react-native';
import { type RefObject, useLayoutEffect, useState } from 'react';
import { ignoreEarlyPresses } from '#/platform/input/earlyPresses';

/** As many as the highest window shows. */
const MOST_IN_SIGHT = 15;
/** Nobody takes back a tap in less. */
const REACTION_MS = 350;

/**
 * For a list whose rows come one by one: while those at its top have only just changed places, it takes no press. One
 * that holds its rows in place once it is scrolled says so.
 */
export function useSteadyPresses<Row>(
  list: RefObject<LegendListRef | null>,
  rows: readonly Row[],
  keyOf: (row: Row) => string,
  holdsPlace = false,
): void {
  const [top, setTop] = useState<{ keys: readonly string[]; moves: number }>({ keys: [], moves: 0 });
  const now = rows.slice(0, MOST_IN_SIGHT).map(keyOf);
  const haveMoved = top.keys.some((key, place) => key !== now[place]);
  if (haveMoved || now.length !== top.keys.length) {
    setTop({ keys: now, moves: haveMoved && !holdsPlace ? top.moves + 1 : top.moves });
  }
  const { moves } = top;
  useLayoutEffect(() => {
    // Without any row there may be no list.
    const view = moves > 0 && list.current?.getScrollableNode();
    return view ? ignoreEarlyPresses(view, REACTION_MS) : undefined;
  }, [moves, list]);
}
