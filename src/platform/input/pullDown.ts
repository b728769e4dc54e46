import type { Unsubscribe } from '#/platform/subscription';
import { listAround } from './lists';

/**
 * A scrollable list inside a draggable view gets every touch, even where it can't scroll that way. This leaves to the
 * view pulls down from the top of a list, and all touches of a list too short to scroll.
 */
export function keepPullsFromLists(view: unknown): Unsubscribe {
  if (typeof HTMLElement === 'undefined' || !(view instanceof HTMLElement)) return () => {};
  let startY = 0;
  const onStart = (event: TouchEvent) => {
    startY = event.touches[0]?.clientY ?? 0;
  };
  const onMove = (event: TouchEvent) => {
    const list = listAround(event.target, view);
    const pullsDown = (event.touches[0]?.clientY ?? 0) > startY;
    if (event.cancelable && (!list || (pullsDown && list.scrollTop <= 0))) event.preventDefault();
  };
  view.addEventListener('touchstart', onStart, { passive: true });
  view.addEventListener('touchmove', onMove, { passive: false });
  return () => {
    view.removeEventListener('touchstart', onStart);
    view.removeEventListener('touchmove', onMove);
  };
}
