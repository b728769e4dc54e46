import type { Unsubscribe } from '#/platform/subscription';
import { closestScrollable } from './lists';

/**
 * Lets the user drag a view by a list inside it: by pulling down while the list is at its top, or in any direction if
 * the list is too short to scroll. Otherwise the browser would use these touches for scrolling.
 */
export function preventOverscroll(view: unknown): Unsubscribe {
  if (typeof HTMLElement === 'undefined' || !(view instanceof HTMLElement)) return () => {};
  let startY = 0;
  const onStart = (event: TouchEvent) => {
    startY = event.touches[0]?.clientY ?? 0;
  };
  const onMove = (event: TouchEvent) => {
    const list = closestScrollable(event.target, view);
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
