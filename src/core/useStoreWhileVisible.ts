import { use, useCallback, useSyncExternalStore } from 'react';
import { ScreenVisibilityContext } from '#/platform/views/navigation/screenVisibility';

interface Readable<State> {
  getState(): State;
  subscribe(listener: () => void): () => void;
}

/**
 * A part of a store's state, for drawing. A covered screen hears of no change; it catches up before it is seen again.
 * What must go on under another screen subscribes to the store itself.
 */
export function useStoreWhileVisible<State, Part>(store: Readable<State>, select: (state: State) => Part): Part {
  const visibility = use(ScreenVisibilityContext);
  // React subscribes anew whenever this function is another one.
  const subscribe = useCallback(
    (redraw: () => void) => {
      const redrawIfVisible = () => {
        if (!visibility.isHidden()) redraw();
      };
      const ends = [store.subscribe(redrawIfVisible), visibility.onShown(redrawIfVisible)];
      return () => {
        for (const end of ends) end();
      };
    },
    [store, visibility],
  );
  return useSyncExternalStore(subscribe, () => select(store.getState()));
}
