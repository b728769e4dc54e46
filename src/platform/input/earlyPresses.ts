import type { Unsubscribe } from '#/platform/subscription';
import { elementOf } from '../views/elementOf';

/** The second tap of two comes in less. */
export const DOUBLE_TAP_MS = 350;
const DOUBLE_CLICK_MS = 250;
const FINGER_WIDTH = 24;
/** Two taps that are meant for one thing are no farther apart. */
const DOUBLE_TAP_WIDTH = 48;
/** Whoever presses a button again and again, watching what comes of it, takes less for each. */
const NEXT_PRESS_MS = 2000;

/** Those of `page.css`. */
const CONTROLS = ':is(button, input, [role="link"], [role="radio"], [role="tab"], [tabindex="0"])';

interface Press {
  at: number;
  x: number;
  y: number;
}

/** From when on a view takes presses, in the time that events tell, and the press whose second one is not meant for it. */
const takesPressesFrom = new WeakMap<Element, { from: number; first: Press }>();

/** The last finger or button that went down. */
const pointer = { at: 0, isFinger: false, x: 0, y: 0 };
/** Where the last press was, and when it ended. */
let clicked: Press = { at: 0, x: 0, y: 0 };
let lastKey: KeyboardEvent | undefined;
/** A control that its own press has moved away from under the pointer, and how far down it stands now. */
let moved: { control: HTMLElement; list: HTMLElement; top: number } | undefined;

const doublePressMs = () => (pointer.isFinger ? DOUBLE_TAP_MS : DOUBLE_CLICK_MS);

const isSecondOf = (first: Press, press: Press): boolean =>
  press.at < first.at + doublePressMs() && Math.hypot(press.x - first.x, press.y - first.y) <= DOUBLE_TAP_WIDTH;

function isEarly(target: Element | null, press: Press): boolean {
  const taken = target && takesPressesFrom.get(target);
  if (taken && (press.at < taken.from || isSecondOf(taken.first, press))) return true;
  return target !== null && isEarly(target.parentElement, press);
}

function refuse(event: Event): void {
  if (event.type !== 'touchstart') event.preventDefault();
  event.stopPropagation();
}

/** Whether the pointer comes down where it last did, soon enough to mean what was there, and the list stands as it did. */
const isPressedAgain = ({ timeStamp, clientX, clientY, target }: PointerEvent) =>
  moved?.list.contains(target as Node) &&
  timeStamp - pointer.at < NEXT_PRESS_MS &&
  Math.hypot(clientX - pointer.x, clientY - pointer.y) < FINGER_WIDTH &&
  moved.control.getBoundingClientRect().top === moved.top;

/** On a busy phone a tap waits, and something else may long have come under the finger: the tap's own time counts. */
function onPress(event: Event): void {
  if (moved || (event.target instanceof Element && isEarly(event.target, pointer))) refuse(event);
}

function onClick(event: MouseEvent): void {
  // The keyboard and a screen reader click without a pointer.
  if (event.detail === 0) return;
  clicked = { at: event.timeStamp, x: event.clientX, y: event.clientY };
  onPress(event);
  const pressed = moved?.control;
  moved = undefined;
  pressed?.click();
}

/**
 * A held Enter presses once, as a held Space does by itself. A key that is pressed twice is meant for what had the focus at
 * first, unless another key has moved it.
 */
function onKeyDown(event: KeyboardEvent): void {
  const { key, target, repeat, timeStamp } = event;
  const isHeldEnter = repeat && key === 'Enter' && !(target instanceof HTMLTextAreaElement);
  const presses = key === 'Enter' || key === ' ';
  const isSecond = repeat || timeStamp - (lastKey?.timeStamp ?? 0) < DOUBLE_CLICK_MS;
  if (isHeldEnter || (presses && isSecond && lastKey?.key === key && lastKey.target !== target)) refuse(event);
  else lastKey = event;
}

if (typeof document !== 'undefined') {
  const onPointerDown = (event: PointerEvent) => {
    if (!isPressedAgain(event)) moved = undefined;
    const { timeStamp: at, clientX: x, clientY: y } = event;
    Object.assign(pointer, { at, isFinger: event.pointerType !== 'mouse', x, y });
    onPress(event);
  };
  addEventListener('pointerdown', onPointerDown, { capture: true });
  addEventListener('touchstart', onPress, { capture: true, passive: true });
  addEventListener('click', onClick, { capture: true });
  addEventListener('keydown', onKeyDown, { capture: true });
}

/**
 * A view that has just come, or whose content has just moved, takes no presses that began before people could see it,
 * and at the place of the press that brought it not the second one of two: they were meant for what was there before.
 * Where a finger would go on too soon, it waits for `readingMs` after the first picture, and a mouse for as long as a
 * double click takes. Meanwhile the view can be scrolled, and presses reach what lies beneath its controls.
 */
export function ignoreEarlyPresses(view: unknown, readingMs = 0): Unsubscribe {
  const element = elementOf(view);
  let beneathFirst: HTMLElement[] = [];
  let timer: ReturnType<typeof setTimeout> | undefined;
  element.dataset.justShown = '';
  takesPressesFrom.set(element, { from: Number.POSITIVE_INFINITY, first: clicked });
  const takeAll = () => {
    for (const { dataset } of beneathFirst) delete dataset.beneathPress;
  };
  const onRead = (first: Press) => {
    delete element.dataset.justShown;
    const restMs = first.at + doublePressMs() - performance.now();
    if (restMs <= 0) return;
    beneathFirst = controlsAt(element, first);
    for (const { dataset } of beneathFirst) dataset.beneathPress = '';
    timer = setTimeout(takeAll, restMs);
  };
  const onDrawn = () => {
    const waitMs = pointer.isFinger ? readingMs : Math.min(readingMs, doublePressMs());
    takesPressesFrom.set(element, { from: performance.now() + waitMs, first: clicked });
    if (waitMs > 0) timer = setTimeout(onRead, waitMs, clicked);
    else onRead(clicked);
  };
  // A screen whose code is still loading is empty. When the frame after the first picture begins, that has been drawn.
  const onFrame = () => {
    frame = requestAnimationFrame(element.hasChildNodes() ? onDrawn : onFrame);
  };
  let frame = requestAnimationFrame(onFrame);
  return () => {
    cancelAnimationFrame(frame);
    clearTimeout(timer);
    takeAll();
    delete element.dataset.justShown;
    takesPressesFrom.delete(element);
  };
}

/** Those that the second press of two could hit. */
const controlsAt = (view: HTMLElement, { x, y }: Press) =>
  [...view.querySelectorAll<HTMLElement>(CONTROLS)].filter((control) => {
    const { left, right, top, bottom } = control.getBoundingClientRect();
    return Math.hypot(Math.max(left - x, 0, x - right), Math.max(top - y, 0, y - bottom)) <= DOUBLE_TAP_WIDTH;
  });

/** For a control that its press has moved elsewhere in its list: a next press at the same place is for it too. */
export function keepNextPress(control: unknown, list: unknown): void {
  const element = elementOf(control);
  moved = { control: element, list: elementOf(list), top: element.getBoundingClientRect().top };
}

/** For a button that removes something: its dialog comes up a little higher or lower than under the finger. */
export function keepFromFinger(button: unknown): Unsubscribe | undefined {
  const dialog = elementOf(button).closest<HTMLElement>('[role=dialog]');
  const { top, bottom } = elementOf(button).getBoundingClientRect();
  const [up, down] = [pointer.y - FINGER_WIDTH - bottom, pointer.y + FINGER_WIDTH - top];
  if (!dialog || up >= 0 || down <= 0) return undefined;
  dialog.style.top = `${dialog.getBoundingClientRect().top + up > 0 ? up : down}px`;
  return () => {
    dialog.style.top = '';
  };
}
