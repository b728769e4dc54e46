import { createContext } from 'react';
import { createListeners, type ListenerSet, type Unsubscribe } from '#/platform/subscription';

/** Whether a screen is hidden. Not React state, since hiding a screen must not re-render it. */
export interface ScreenVisibility {
  isHidden(): boolean;
  /** Calls `listener` when this screen or an outer one is shown. Check `isHidden`: another may still be hidden. */
  onShown(listener: () => void): Unsubscribe;
  onHidden(listener: () => void): Unsubscribe;
}

/** For components outside any screen. */
export const ALWAYS_VISIBLE: ScreenVisibility = {
  isHidden: () => false,
  onShown: () => () => {},
  onHidden: () => () => {},
};

export const ScreenVisibilityContext = createContext(ALWAYS_VISIBLE);

/** Resolves once the screen is visible. For work whose result isn't needed before. */
export const whenVisible = (visibility: ScreenVisibility): Promise<void> =>
  new Promise((resolve) => {
    if (!visibility.isHidden()) return resolve();
    const stop = visibility.onShown(() => {
      if (visibility.isHidden()) return;
      stop();
      resolve();
    });
  });

/** A tab is also hidden while the screen around the tabs is. */
export function createScreenVisibility(outer: ScreenVisibility) {
  let isHidden = false;
  const shown = createListeners<[]>('Screens');
  const hidden = createListeners<[]>('Screens');
  const addTo = (own: ListenerSet<[]>, addToOuter: ScreenVisibility['onHidden']) => (listener: () => void) => {
    const ends = [own.add(listener), addToOuter(listener)];
    return () => {
      for (const end of ends) end();
    };
  };
  return {
    isHidden: () => isHidden || outer.isHidden(),
    onShown: addTo(shown, outer.onShown),
    onHidden: addTo(hidden, outer.onHidden),
    setHidden(value: boolean): void {
      const hasGone = value && !isHidden;
      isHidden = value;
      if (hasGone) hidden.emit();
      if (!value) shown.emit();
    },
  };
}
