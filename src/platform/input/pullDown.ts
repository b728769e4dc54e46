import type { Unsubscribe } from '#/platform/subscription';
import { listAround } from './lists';

/**
 * A list inside a draggable view takes every touch for its own scrolling, even one that it can't follow. This leaves
 * it what it can scroll, and hands the view the rest: a pull down from the top of the list, and all of a short list.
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
