import { createContext } from 'react';
import { createListeners, type ListenerSet, type Unsubscribe } from '#/platform/subscription';

/** Whether a screen is out of sight. Not React state: covering a screen must not itself redraw all that is on it. */
export interface ScreenVisibility {
  isHidden(): boolean;
  /** Told when the screen, or one that it lies in, comes back into sight. */
  onShown(listener: () => void): Unsubscribe;
  /** Told when it goes out of sight. */
  onHidden(listener: () => void): Unsubscribe;
}

/** For what lies on no screen. */
export const ALWAYS_VISIBLE: ScreenVisibility = {
  isHidden: () => false,
  onShown: () => () => {},
  onHidden: () => () => {},
};

export const ScreenVisibilityContext = createContext(ALWAYS_VISIBLE);

/** For work that may wait until someone can see what comes of it. */
export const whenVisible = (visibility: ScreenVisibility): Promise<void> =>
  new Promise((resolve) => {
    if (!visibility.isHidden()) return resolve();
    const stop = visibility.onShown(() => {
      if (visibility.isHidden()) return;
      stop();
      resolve();
    });
  });

/** A tab is covered also while the screen that holds the tabs is. */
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
