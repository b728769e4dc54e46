/*
 * Checks which store changes redraw a tab that can be covered, by calling the hook as a plain
 * function. The mocked useSyncExternalStore subscribes at once and pushes what each redraw would
 * read to `drawn`.
 */
import { expect, test, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import { createSceneCover, NEVER_COVERED } from '#/platform/views/navigation/sceneCover';
import { useStoreInSight } from './useStoreInSight';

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
  const screen = createSceneCover(NEVER_COVERED);
  // The tab's cover has the screen's as its parent, so hiding either one covers the tab.
  const covers = { screen, tab: createSceneCover(screen) };
  react.use.mockReturnValue(covers.tab);
  react.drawn = [];
  const store = createStore(() => ({ position: 0 }));
  useStoreInSight(store, ({ position }) => position);
  store.setState({ position: 1 });
  covers[hidden].setHidden(true);
  for (const position of [2, 3]) store.setState({ position });
  expect(react.drawn).toEqual([1]);
  covers[hidden].setHidden(false);
  // Position 2 is never drawn: uncovering redraws once, with the latest state.
  expect(react.drawn).toEqual([1, 3]);
});
