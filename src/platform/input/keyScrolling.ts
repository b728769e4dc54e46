import { prefersReducedMotion } from '../device/motion';
import { closestScrollable, isScrollable } from './lists';

const LINE = 48;
/** Page Down scrolls by this share of the list's height. Less than 1, since the tab bar covers the bottom. */
const PAGE_SHARE = 0.8;
const USES_ALL_KEYS = 'input, textarea, select, [contenteditable=true], [role=slider], [role=menu] *, [role=listbox] *';

/** The scrollable list under the mouse, else the largest one. */
function mainScroller(surface: Element): Element | undefined {
  const area = ({ clientWidth, clientHeight }: Element) => clientWidth * clientHeight;
  const all = [...surface.querySelectorAll('div:not([inert] *)')]
    .filter((list) => isScrollable(list) && list.checkVisibility({ visibilityProperty: true }))
    .sort((a, b) => area(b) - area(a));
  return all.find((scroller) => scroller.matches(':hover')) ?? all[0];
}

/**
 * Scrolls the screen's main list by key. The page itself never scrolls, and browsers only scroll a list by key while
 * the focus is inside it. Returns whether the key was handled.
 */
export function scrollByKey({ key, shiftKey, repeat }: KeyboardEvent, from: Element, surface: Element): boolean {
  const lines = { ArrowDown: 1, ArrowUp: -1 }[key];
  const pages = { PageDown: 1, PageUp: -1, ' ': shiftKey ? -1 : 1 }[key];
  const ends = { End: 1, Home: -1 }[key];
  // The search field keeps the focus while its results are shown, and has no use for keys that move up or down.
  const isFree = /^(Page|Arrow)/.test(key) && from.matches('[role=searchbox]');
  if (!(lines || pages || ends) || (from.matches(USES_ALL_KEYS) && !isFree) || closestScrollable(from)) return false;
  if (key === ' ' && from.matches('button, [role]:not([role=dialog], [role=group])')) return false;
  const scroller = mainScroller(surface);
  if (!scroller) return false;
  const top =
    (lines ?? 0) * LINE + (pages ?? 0) * PAGE_SHARE * scroller.clientHeight + (ends ?? 0) * scroller.scrollHeight;
  // No smooth scrolling during key repeat: each repeat would restart it, so that the list hardly moved.
  const glides = pages && !repeat && !prefersReducedMotion();
  scroller.scrollBy({ top, behavior: glides ? 'smooth' : 'instant' });
  return true;
}

/** The list that the wheel scrolls, how far it still has to scroll, and its next animation frame. */
let gliding: Element | undefined;
let rest = 0;
let frame = 0;

/** Eases like the browser's own scrolling. A smooth `scrollBy` would start anew with each notch of the wheel. */
function glide(): void {
  // Fractions of a pixel, which touchpads send, stay in `rest` until they add up.
  const step = Math.trunc(prefersReducedMotion() ? rest : rest / 4) || Math.trunc(rest);
  const start = gliding?.scrollTop;
  gliding?.scrollBy(0, step);
  // At its end, the list must be ready to turn back at once.
  rest = step && gliding?.scrollTop === start ? 0 : rest - step;
  frame = step && requestAnimationFrame(glide);
}

/**
 * Browsers only scroll a list by wheel while the mouse is on it. Elsewhere, such as on a heading or the tab bar, the
 * wheel scrolls the main list of the screen or overlay.
 */
export function scrollByWheel({ ctrlKey, shiftKey, deltaX, deltaY, target }: WheelEvent, surface: Element): void {
  // Ctrl zooms, and Shift scrolls sideways. A sideways swipe on a touchpad is never quite level.
  const isVertical = !ctrlKey && !shiftKey && Math.abs(deltaX) <= Math.abs(deltaY);
  if (!isVertical || closestScrollable(target)) return;
  const list = mainScroller(surface);
  rest = deltaY + (list === gliding ? rest : 0);
  gliding = list;
  if (frame) return;
  const start = list?.scrollTop;
  // While the wheel keeps turning, the browser goes on scrolling a list that the mouse has just left. It has moved the
  // list within two frames.
  const glideUnlessScrolling = () => {
    if (gliding?.scrollTop !== start) rest = 0;
    glide();
  };
  frame = requestAnimationFrame(() => {
    frame = requestAnimationFrame(glideUnlessScrolling);
  });
}
