// Decides which presses count. The second press of a double tap is ignored if the first one has put a different control
// under the finger. A long press by touch, for which browsers send no click, counts unless the control handles it itself.
import { elementOf } from '../views/elementOf';

export const DOUBLE_TAP_MS = 350;
const DOUBLE_TAP_WIDTH = 40;
const NEXT_PRESS_MS = 2000;
/** Narrower than a double tap, since two seconds are enough to press the control beside the first one on purpose. */
const NEXT_PRESS_WIDTH = 24;
/** Buttons shrink while pressed, so at its edge, even a mouse that rests may leave the button. */
const MOUSE_SLIP = 8;
const FINGER_SLIP = 16;

const controlOf = (target: Element | null) => target?.closest<HTMLElement>('button, input, [tabindex]') ?? null;

/** A button whose text has changed counts as a different control, such as "Remove" in place of "Add". */
const textOf = (control: Element | null) => (control instanceof HTMLButtonElement ? control.textContent : null);

/**
 * The last press that was not ignored. `at` is first the time when it started, then the time of its click. On a busy
 * phone, the next press may start in between.
 */
let last = { control: null as HTMLElement | null, text: null as string | null, x: 0, y: 0, at: 0 };
let isFinger = false;
/** A finger is `held` from the moment when the browser would open its menu. No click follows then. */
let finger: 'up' | 'down' | 'held' = 'up';
let isSecond = false;
let isIgnored = false;
/** The control that was passed to `redirectNextPress`. */
let moved: HTMLElement | undefined;

const hasChanged = () =>
  controlOf(document.elementFromPoint(last.x, last.y)) !== last.control || textOf(last.control) !== last.text;

const mustIgnore = () => moved !== undefined || (isSecond && hasChanged());

/**
 * Whether the mouse was released beside the pressed control. In a view that can be dragged, such as a sheet, the browser
 * clicks the control all the same, since the gesture has captured the mouse.
 */
function endsElsewhere({ target, clientX: x, clientY: y }: MouseEvent): boolean {
  if (isFinger || Math.hypot(x - last.x, y - last.y) < MOUSE_SLIP) return false;
  const control = controlOf(target as Element);
  return !!control && !control.contains(document.elementFromPoint(x, y));
}

function stop(event: Event): void {
  event.preventDefault();
  event.stopPropagation();
}

/** Uses the event's `timeStamp`, since a busy phone may dispatch a tap much later. */
function onPressStart(event: MouseEvent): void {
  const { clientX: x, clientY: y, timeStamp } = event;
  const distance = Math.hypot(x - last.x, y - last.y);
  const sinceLastMs = timeStamp - last.at;
  // For a mouse, `detail` counts clicks by the system's double-click settings.
  isSecond = isFinger ? distance < DOUBLE_TAP_WIDTH && sinceLastMs < DOUBLE_TAP_MS : event.detail > 1;
  if (distance > NEXT_PRESS_WIDTH || sinceLastMs > NEXT_PRESS_MS) moved = undefined;
  isIgnored = mustIgnore();
  const control = controlOf(event.target as Element);
  if (isIgnored) stop(event);
  else last = { control, text: textOf(control), x, y, at: timeStamp };
}

function onPointerDown(event: PointerEvent): void {
  isFinger = event.pointerType !== 'mouse';
  finger = isFinger ? 'down' : 'up';
  if (isFinger) onPressStart(event);
}

function onClick(event: MouseEvent): void {
  // Clicks by the keyboard or a screen reader are never ignored.
  if (event.detail === 0) return;
  // Checked again, since on a busy phone the first tap may change the page only after the second one has started.
  isIgnored ||= mustIgnore() || endsElsewhere(event);
  // An ignored press doesn't count as the first tap of another double tap.
  if (!isIgnored || moved) last.at = event.timeStamp;
  if (isIgnored) stop(event);
  moved?.click();
}

function clickHeldControl(timeStamp: number): void {
  const { control, x, y } = last;
  if (isIgnored || !control || 'hasLongPress' in control.dataset) return;
  // A screen or a dialog may have opened under the finger meanwhile.
  if (controlOf(document.elementFromPoint(x, y)) !== control) return;
  last.at = timeStamp;
  control.click();
}

/** A long press opens the browser's menu only on text. On Windows, this event follows once the finger has lifted. */
function onContextMenu(event: PointerEvent): void {
  if (event.pointerType !== 'touch' || getComputedStyle(event.target as Element).userSelect === 'text') return;
  stop(event);
  if (finger === 'up') clickHeldControl(event.timeStamp);
  else finger = 'held';
}

/** A long press that turns into a drag doesn't click, even if the finger returns. */
function onTouchMove({ changedTouches: [touch] }: TouchEvent): void {
  if (finger === 'held' && Math.hypot(touch!.clientX - last.x, touch!.clientY - last.y) > FINGER_SLIP) finger = 'down';
}

function onTouchEnd({ cancelable, defaultPrevented, timeStamp }: TouchEvent): void {
  // A touch that has scrolled can't be cancelled.
  const isLongPress = finger === 'held' && cancelable && !defaultPrevented;
  finger = 'up';
  if (isLongPress) clickHeldControl(timeStamp);
}

/** Ignores the key repeat of a held Enter, which would click a button again and again. */
function onKeyDown(event: KeyboardEvent): void {
  if (event.key === 'Enter' && event.repeat && !(event.target instanceof HTMLTextAreaElement)) stop(event);
}

if (typeof document !== 'undefined') {
  addEventListener('pointerdown', onPointerDown, { capture: true });
  addEventListener('mousedown', (event) => isFinger || onPressStart(event), { capture: true });
  addEventListener('touchstart', (event) => isIgnored && event.stopPropagation(), { capture: true, passive: true });
  addEventListener('touchmove', onTouchMove, { capture: true, passive: true });
  addEventListener('touchend', onTouchEnd, { passive: true });
  addEventListener('contextmenu', onContextMenu, { capture: true });
  addEventListener('click', onClick, { capture: true });
  addEventListener('keydown', onKeyDown, { capture: true });
}

/** Call this when a pressed control has moved away. The next press at the same place then clicks `control` instead. */
export function redirectNextPress(control: unknown): void {
  moved = control ? elementOf(control) : undefined;
}

/**
 * Call this when a view appears or moves without user action. Its controls ignore presses for a moment, since the user
 * may have aimed at what was there before.
 */
export function ignoreEarlyPresses(view: unknown): void {
  const { dataset } = elementOf(view);
  clearTimeout(Number(dataset.justShown));
  dataset.justShown = String(setTimeout(() => delete dataset.justShown, DOUBLE_TAP_MS));
}
