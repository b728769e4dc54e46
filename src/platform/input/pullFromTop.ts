import type { Unsubscribe } from '#/platform/subscription';
import { closestScrollable } from './lists';

interface PullListener {
  onPull(distance: number): void;
  onRelease(distance: number): void;
}

/** Pull-to-refresh gesture: follows a finger that pulls down a list that is scrolled to its top. */
export function onPullFromTop(view: unknown, { onPull, onRelease }: PullListener): Unsubscribe {
  if (typeof HTMLElement === 'undefined' || !(view instanceof HTMLElement)) return () => {};
  let start: { x: number; y: number } | undefined;
  let pulled: number | undefined;

  const begin = ({ touches, target }: TouchEvent) => {
    const [finger] = touches;
    const isAtTop = (closestScrollable(target, view)?.scrollTop ?? 0) <= 0;
    start = finger && touches.length === 1 && isAtTop ? { x: finger.clientX, y: finger.clientY } : undefined;
  };
  const move = (event: TouchEvent) => {
    const [finger] = event.touches;
    if (!start || !finger) return;
    const down = finger.clientY - start.y;
    // The first movement decides: if it isn't a pull down, the browser handles the whole touch.
    if (pulled === undefined && (down <= 0 || down < Math.abs(finger.clientX - start.x) || !event.cancelable)) {
      start = undefined;
      return;
    }
    event.preventDefault();
    pulled = Math.max(0, down);
    onPull(pulled);
  };
  const end = () => {
    if (pulled !== undefined) onRelease(pulled);
    start = undefined;
    pulled = undefined;
  };

  view.addEventListener('touchstart', begin, { passive: true });
  view.addEventListener('touchmove', move, { passive: false });
  view.addEventListener('touchend', end);
  view.addEventListener('touchcancel', end);
  return () => {
    view.removeEventListener('touchstart', begin);
    view.removeEventListener('touchmove', move);
    view.removeEventListener('touchend', end);
    view.removeEventListener('touchcancel', end);
  };
}
