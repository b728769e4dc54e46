import type { Unsubscribe } from '#/platform/subscription';
import { elementOf } from '../views/elementOf';

/** The second tap of two comes in less. */
export const DOUBLE_TAP_MS = 350;
const DOUBLE_CLICK_MS = 250;
const FINGER_WIDTH = 24;

/** From when on a view takes presses, in the time that events tell. */
const takesPressesFrom = new WeakMap<Element, number>();

/** `at` is when a finger or a button went down whose click is still to come. */
const pointer = { at: Number.POSITIVE_INFINITY, isFinger: false, y: 0 };
let lastKey: KeyboardEvent | undefined;

const isEarly = (target: Element | null, at: number): boolean =>
  target !== null && (at < (takesPressesFrom.get(target) ?? 0) || isEarly(target.parentElement, at));

function refuse(event: Event): void {
  event.preventDefault();
  event.stopPropagation();
}

/** On a busy phone a tap waits, and something else may long have come under the finger: the tap's own time counts. */
function onClick(event: MouseEvent): void {
  if (event.target instanceof Element && isEarly(event.target, pointer.at)) refuse(event);
  // A screen reader clicks without a pointer.
  pointer.at = Number.POSITIVE_INFINITY;
}

/** A key that is held, or pressed twice, is meant for what had the focus at first, unless another key has moved it. */
function onKeyDown(event: KeyboardEvent): void {
  const presses = event.key === 'Enter' || event.key === ' ';
  const isSecond = event.repeat || event.timeStamp - (lastKey?.timeStamp ?? 0) < DOUBLE_CLICK_MS;
  if (presses && isSecond && lastKey?.key === event.key && lastKey.target !== event.target) refuse(event);
  else lastKey = event;
}

if (typeof document !== 'undefined') {
  const beforeAll = { capture: true, passive: true };
  const onPointerDown = ({ timeStamp, pointerType, clientY }: PointerEvent) =>
    Object.assign(pointer, { at: timeStamp, isFinger: pointerType !== 'mouse', y: clientY });
  addEventListener('pointerdown', onPointerDown, beforeAll);
  addEventListener('pointercancel', () => Object.assign(pointer, { at: Number.POSITIVE_INFINITY }), beforeAll);
  addEventListener('click', onClick, { capture: true });
  addEventListener('keydown', onKeyDown, { capture: true });
}

/**
 * A view that has just come, or whose content has just moved, takes no presses that began before people could see it:
 * they were meant for what was there before. A finger waits for `fingerMs` after the first picture, a mouse for as long
 * as a double click takes. Meanwhile it can be scrolled, and presses reach what lies beneath its controls.
 */
export function ignoreEarlyPresses(view: unknown, fingerMs = DOUBLE_TAP_MS): Unsubscribe {
  const element = elementOf(view);
  const wait = pointer.isFinger ? fingerMs : DOUBLE_CLICK_MS;
  let timer: ReturnType<typeof setTimeout> | undefined;
  element.dataset.justShown = '';
  takesPressesFrom.set(element, Number.POSITIVE_INFINITY);
  const onDrawn = () => {
    takesPressesFrom.set(element, performance.now() + wait);
    timer = setTimeout(() => delete element.dataset.justShown, wait);
  };
  // A screen whose code is still loading is empty. When the frame after the first picture begins, that has been drawn.
  const onFrame = () => {
    frame = requestAnimationFrame(element.hasChildNodes() ? onDrawn : onFrame);
  };
  let frame = requestAnimationFrame(onFrame);
  return () => {
    cancelAnimationFrame(frame);
    clearTimeout(timer);
    delete element.dataset.justShown;
    takesPressesFrom.delete(element);
  };
}

/** For the ref of a button that removes something: its dialog comes up a little higher or lower than under the finger. */
export function keepFromFinger(button: unknown): void {
  if (!button) return;
  const dialog = elementOf(button).closest<HTMLElement>('[role=dialog]');
  const { top, bottom } = elementOf(button).getBoundingClientRect();
  const [up, down] = [pointer.y - FINGER_WIDTH - bottom, pointer.y + FINGER_WIDTH - top];
  if (!dialog || up >= 0 || down <= 0) return;
  dialog.style.top = `${dialog.getBoundingClientRect().top + up > 0 ? up : down}px`;
}
