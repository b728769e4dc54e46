import { use, useCallback, useSyncExternalStore } from 'react';
import { ScreenVisibilityContext } from '#/platform/views/navigation/screenVisibility';

interface Readable<State> {
  getState(): State;
  subscribe(listener: () => void): () => void;
}

/**
 * Selects a part of a store's state for rendering. A hidden screen ignores changes, and catches up before it is
 * shown. Code that must also run on a hidden screen subscribes to the store itself.
 */
export function useStoreWhileVisible<State, Part>(store: Readable<State>, select: (state: State) => Part): Part {
  const visibility = use(ScreenVisibilityContext);
  // Memoized, since React subscribes again whenever this function changes.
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
