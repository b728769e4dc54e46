// biome-ignore-all lint/correctness/noComponentHookFactories: called once for each store, while its module loads
import { createContext, type ReactNode, useContext } from 'react';
import type { StoreApi } from 'zustand';
import { useStoreWhileVisible } from './useStoreWhileVisible';

interface Accessor<State> {
  (): State;
  <Part>(select: (state: State) => Part): Part;
}

const everything = <State,>(state: State) => state;

/**
 * Provides a store to components. `useStoreContext()` renders on every change, `useStoreContext(select)` only when
 * the selected part is no longer identical, and neither on a hidden screen.
 */
export function createStoreContext<State>(outsideMessage: string) {
  const StoreContext = createContext<StoreApi<State> | null>(null);

  function StoreProvider({ store, children }: { store: StoreApi<State>; children: ReactNode }) {
    return <StoreContext value={store}>{children}</StoreContext>;
  }

  /** The store itself, for callbacks that need the latest state without rendering. */
  function useStoreApi(): StoreApi<State> {
    const store = useContext(StoreContext);
    if (!store) throw new Error(outsideMessage);
    return store;
  }

  const useStoreContext = ((select: (state: State) => unknown = everything) =>
    useStoreWhileVisible(useStoreApi(), select)) as Accessor<State>;

  return { StoreProvider, useStoreContext, useStoreApi };
}
