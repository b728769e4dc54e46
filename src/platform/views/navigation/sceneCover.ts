import { createContext } from 'react';
import { createListeners, type ListenerSet, type Unsubscribe } from '#/platform/subscription';

/** Whether a screen is out of sight. Not React state: covering a screen must not itself redraw all that is on it. */
export interface SceneCover {
  isCovered(): boolean;
  /** Told when the screen, or one that it lies in, comes back into sight. */
  onUncovered(listener: () => void): Unsubscribe;
  /** Told when it goes out of sight. */
  onCovered(listener: () => void): Unsubscribe;
}

/** For what lies on no screen. */
export const NEVER_COVERED: SceneCover = {
  isCovered: () => false,
  onUncovered: () => () => {},
  onCovered: () => () => {},
};

export const SceneCoverContext = createContext(NEVER_COVERED);

/** For work that may wait until someone can see what comes of it. */
export const whenUncovered = (cover: SceneCover): Promise<void> =>
  new Promise((resolve) => {
    if (!cover.isCovered()) return resolve();
    const stop = cover.onUncovered(() => {
      if (cover.isCovered()) return;
      stop();
      resolve();
    });
  });

/** A tab is covered also while the screen that holds the tabs is. */
export function createSceneCover(outer: SceneCover) {
  let isHidden = false;
  const shown = createListeners<[]>('Screens');
  const hidden = createListeners<[]>('Screens');
  const addTo = (own: ListenerSet<[]>, addToOuter: SceneCover['onCovered']) => (listener: () => void) => {
    const ends = [own.add(listener), addToOuter(listener)];
    return () => {
      for (const end of ends) end();
    };
  };
  return {
    isCovered: () => isHidden || outer.isCovered(),
    onUncovered: addTo(shown, outer.onUncovered),
    onCovered: addTo(hidden, outer.onCovered),
    setHidden(value: boolean): void {
      const hasGone = value && !isHidden;
      isHidden = value;
      if (hasGone) hidden.emit();
      if (!value) shown.emit();
    },
  };
}
