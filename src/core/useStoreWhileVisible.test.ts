import { expect, test, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import { ALWAYS_VISIBLE, createScreenVisibility } from '#/platform/views/navigation/screenVisibility';
import { useStoreWhileVisible } from './useStoreWhileVisible';

// Unit tests have no page to draw on: React only hands in the screen's cover and notes each redraw.
const react = vi.hoisted(() => ({ use: vi.fn(), drawn: [] as unknown[] }));
vi.mock('react', () => ({
  createContext: () => ({}),
  use: react.use,
  useCallback: (callback: unknown) => callback,
  useSyncExternalStore: (subscribe: (redraw: () => void) => void, read: () => unknown) =>
    subscribe(() => react.drawn.push(read())),
}));

test.each(['tab', 'screen'] as const)('a tab is not redrawn while its %s is hidden, and then catches up', (hidden) => {
  const screen = createScreenVisibility(ALWAYS_VISIBLE);
  const covers = { screen, tab: createScreenVisibility(screen) };
  react.use.mockReturnValue(covers.tab);
  react.drawn = [];
  const store = createStore(() => ({ position: 0 }));
  useStoreWhileVisible(store, ({ position }) => position);
  store.setState({ position: 1 });
  covers[hidden].setHidden(true);
  for (const position of [2, 3]) store.setState({ position });
  expect(react.drawn).toEqual([1]);
  covers[hidden].setHidden(false);
  expect(react.drawn).toEqual([1, 3]);
});
