/*
 * Runs the hook against a mocked React to see which store changes reach a tab while it or its
 * parent screen is hidden. The mock hands over the tab's visibility through `use`.
 */
import { expect, test, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import { ALWAYS_VISIBLE, createScreenVisibility } from '#/platform/views/navigation/screenVisibility';
import { useStoreWhileVisible } from './useStoreWhileVisible';

// Replaces React, since unit tests don't render. `drawn` records the values that would have been rendered.
const react = vi.hoisted(() => ({ use: vi.fn(), drawn: [] as unknown[] }));
vi.mock('react', () => ({
  createContext: () => ({}),
  use: react.use,
  useCallback: (callback: unknown) => callback,
  // Returns the function that unsubscribes instead of a selected value, so the hook's own result
  // means nothing here.
  useSyncExternalStore: (subscribe: (redraw: () => void) => void, read: () => unknown) =>
    subscribe(() => react.drawn.push(read())),
}));

test.each(['tab', 'screen'] as const)(
  'a tab does not render while its %s is hidden, and catches up afterwards',
  (hidden) => {
    const screen = createScreenVisibility(ALWAYS_VISIBLE);
    const covers = { screen, tab: createScreenVisibility(screen) };
    react.use.mockReturnValue(covers.tab);
    // Both cases share the hoisted object, so each starts with a new list.
    react.drawn = [];
    const store = createStore(() => ({ position: 0 }));
    useStoreWhileVisible(store, ({ position }) => position);
    store.setState({ position: 1 });
    covers[hidden].setHidden(true);
    for (const position of [2, 3]) store.setState({ position });
    // The initial 0 is missing because only redraws are recorded, not a first read.
    expect(react.drawn).toEqual([1]);
    covers[hidden].setHidden(false);
    expect(react.drawn).toEqual([1, 3]);
  },
);
