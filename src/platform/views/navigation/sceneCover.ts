import { createContext } from 'react';
import { createListeners } from '#/platform/subscription';

/** Whether a screen is out of sight. Not React state: covering a screen must not itself redraw all that is on it. */
export interface SceneCover {
  isCovered(): boolean;
  /** Told when the screen, or one that it lies in, comes back into sight. */
  onUncovered(listener: () => void): () => void;
}

export const SceneCoverContext = createContext<SceneCover>({ isCovered: () => false, onUncovered: () => () => {} });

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
  return {
    isCovered: () => isHidden || outer.isCovered(),
    onUncovered(listener: () => void) {
      const ends = [shown.add(listener), outer.onUncovered(listener)];
      return () => {
        for (const end of ends) end();
      };
    },
    setHidden(value: boolean): void {
      isHidden = value;
      if (!value) shown.emit();
    },
  };
}
