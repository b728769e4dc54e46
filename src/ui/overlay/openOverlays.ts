import { useEffect, useState } from 'react';
import type { Unsubscribe } from '#/platform/subscription';

/** Sheets, dialogs, panels and menus that are drawn, wherever in the app. */
let openCount = 0;
/** Oldest first. */
const waiting: (() => void)[] = [];
/** Has its turn, but nothing of it is drawn yet. */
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
 * For what the app asks or tells by itself: it comes neither over nor under something that is open, where a finger may
 * be about to answer that. `open` is called once, and opens an overlay. The answer gives the place up.
 */
export function queueOverlay(open: () => void): Unsubscribe {
  const own = () => open();
  waiting.push(own);
  openNext();
  return () => {
    const place = waiting.indexOf(own);
    if (place >= 0) waiting.splice(place, 1);
    if (opening !== own) return;
    opening = undefined;
    openNext();
  };
}

/** Whether an overlay that comes by itself may show: from its turn on, for as long as it is wanted. */
export function useOverlayQueue(isWanted: boolean): boolean {
  const [isNext, setIsNext] = useState(false);
  if (isNext && !isWanted) setIsNext(false);
  useEffect(() => (isWanted ? queueOverlay(() => setIsNext(true)) : undefined), [isWanted]);
  return isNext && isWanted;
}
