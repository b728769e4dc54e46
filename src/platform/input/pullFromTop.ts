import type { Unsubscribe } from '#/platform/subscription';
import { listAround } from './lists';

interface PullListener {
  /** How far the finger has pulled by now, in units. */
  onPull(distance: number): void;
  /** Let go. */
  onRelease(distance: number): void;
}

/** Follows a finger that pulls down a list standing at its top, where the page has nothing left to scroll. */
export function onPullFromTop(view: unknown, { onPull, onRelease }: PullListener): Unsubscribe {
  if (typeof HTMLElement === 'undefined' || !(view instanceof HTMLElement)) return () => {};
  let start: { x: number; y: number } | undefined;
  let pulled: number | undefined;

  const begin = ({ touches, target }: TouchEvent) => {
    const [finger] = touches;
    const isAtTop = (listAround(target, view)?.scrollTop ?? 0) <= 0;
    start = finger && touches.length === 1 && isAtTop ? { x: finger.clientX, y: finger.clientY } : undefined;
  };
  const move = (event: TouchEvent) => {
    const [finger] = event.touches;
    if (!start || !finger) return;
    const down = finger.clientY - start.y;
    // The first movement says what the finger wants, and the page takes whatever is left to it then.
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
