import { use, useCallback, useSyncExternalStore } from 'react';
import { SceneCoverContext } from '#/platform/views/navigation/sceneCover';

interface Readable<State> {
  getState(): State;
  subscribe(listener: () => void): () => void;
}

/**
 * A part of a store's state, for drawing. A covered screen hears of no change; it catches up before it is seen again.
 * What must go on under another screen subscribes to the store itself.
 */
export function useStoreInSight<State, Part>(store: Readable<State>, select: (state: State) => Part): Part {
  const cover = use(SceneCoverContext);
  // React subscribes anew whenever this function is another one.
  const subscribe = useCallback(
    (redraw: () => void) => {
      const redrawInSight = () => {
        if (!cover.isCovered()) redraw();
      };
      const ends = [store.subscribe(redrawInSight), cover.onUncovered(redrawInSight)];
      return () => {
        for (const end of ends) end();
      };
    },
    [store, cover],
  );
  return useSyncExternalStore(subscribe, () => select(store.getState()));
}
