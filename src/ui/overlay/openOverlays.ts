import { useEffect, useState } from 'react';
import type { Unsubscribe } from '#/platform/subscription';

/** Number of rendered sheets, dialogs, panels and menus in the whole app. */
let openCount = 0;
/** Callbacks that open the queued overlays, oldest first. */
const waiting: (() => void)[] = [];
/** The callback that was called last, until its overlay has rendered. */
let opening: (() => void) | undefined;

function openNext(): void {
  if (openCount > 0 || opening) return;
  opening = waiting.shift();
  opening?.();
}

export function addOpenOverlay(): Unsubscribe {
  openCount++;
  opening = undefined;
  return () => {
    openCount--;
    openNext();
  };
}

export const hasOpenOverlay = (): boolean => openCount > 0;

/**
 * Queues an overlay that the app opens by itself, so that it doesn't cover one that the user is using. `open` is called
 * once no other overlay is open. Returns a function that leaves the queue.
 */
export function queueOverlay(open: () => void): Unsubscribe {
  const own = () => open();
  waiting.push(own);
  openNext();
  return () => {
    const index = waiting.indexOf(own);
    if (index >= 0) waiting.splice(index, 1);
    if (opening !== own) return;
    opening = undefined;
    openNext();
  };
}

/** Whether a queued overlay may show: from its turn until `isWanted` is false. */
export function useOverlayQueue(isWanted: boolean): boolean {
  const [isNext, setIsNext] = useState(false);
  if (isNext && !isWanted) setIsNext(false);
  useEffect(() => (isWanted ? queueOverlay(() => setIsNext(true)) : undefined), [isWanted]);
  return isNext && isWanted;
}
