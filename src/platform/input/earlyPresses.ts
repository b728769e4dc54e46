import type { Unsubscribe } from '#/platform/subscription';
import { elementOf } from '../views/elementOf';

/** The second tap of two comes in less. */
export const DOUBLE_TAP_MS = 350;
/** So does the second click of a mouse that stays where it is, as browsers count them. */
const DOUBLE_CLICK = { ms: 500, width: 4 };
/** Nobody answers what has just come in less. */
const REACTION_MS = 250;
const FINGER_WIDTH = 24;
/** Two taps that are meant for one thing are no farther apart. */
const DOUBLE_TAP_WIDTH = 48;
/** Whoever presses a button again and again, watching what comes of it, takes less for each. */
const NEXT_PRESS_MS = 2000;

/** Those of `page.css`. */
const CONTROLS = ':is(button, input, [role="link"], [role="radio"], [role="tab"], [tabindex="0"])';

/** What took a press, and when that began. */
interface Press {
  at: number;
  control: Element | null;
  /** Those on a button then. */
  words: string | null;
}

interface PointerPress extends Press {
  x: number;
  y: number;
}

const NO_PRESS: PointerPress = { at: 0, x: 0, y: 0, control: null, words: null };

/** From when on a view takes presses, in the time that events tell. */
const takesPressesFrom = new WeakMap<Element, number>();

/** The last finger or button that went down. */
let pointer = { ...NO_PRESS, isFinger: false, isForAnother: false };
/** The last press that was let go, and when that was. */
let clicked = NO_PRESS;
let lastKey = { ...NO_PRESS, key: '' };
/** A control that its own press has moved away from under the pointer, and how far down it stands now. */
let moved: { control: HTMLElement; list: HTMLElement; top: number } | undefined;

const doublePressMs = () => (pointer.isFinger ? DOUBLE_TAP_MS : REACTION_MS);

const controlOf = (target: Element | null) => target?.closest(CONTROLS) ?? target;

const nameOf = (control: Element | null) => control?.getAttribute('aria-label') ?? control?.textContent;

function pressOf({ target, timeStamp: at }: Event): Press {
  const control = controlOf(target as Element);
  return { at, control, words: control instanceof HTMLButtonElement ? control.textContent : null };
}

/** A button whose words have become others does something else now. A switch, or Pause that is Play now, only goes back. */
const isUnchanged = (press: Press, first: Press) => press.control === first.control && press.words === first.words;

/**
 * A quick second press at the same spot counts only for the control that took the first. What has come there since, or what
 * the control has become, nobody can have seen so soon. Where nothing has changed, a press on the control beside it counts.
 */
function isForAnother(press: PointerPress): boolean {
  const distance = Math.hypot(press.x - clicked.x, press.y - clicked.y);
  const isDoubleClick = !pointer.isFinger && distance <= DOUBLE_CLICK.width;
  const isSecond = press.at < clicked.at + (isDoubleClick ? DOUBLE_CLICK.ms : doublePressMs());
  if (!isSecond || distance > DOUBLE_TAP_WIDTH || isUnchanged(press, clicked)) return false;
  return (
    press.control === clicked.control || controlOf(document.elementFromPoint(clicked.x, clicked.y)) !== clicked.control
  );
}

const isEarly = (target: Element | null, at: number): boolean =>
  target !== null && (at < (takesPressesFrom.get(target) ?? 0) || isEarly(target.parentElement, at));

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
  const { isForAnother, at } = pointer;
  if (moved || isForAnother || (event.target instanceof Element && isEarly(event.target, at))) refuse(event);
}

function onClick(event: MouseEvent): void {
  // The keyboard and a screen reader click without a pointer.
  if (event.detail === 0) return;
  // The browser counts the clicks of a mouse that belong together, by its user's own settings.
  if (!pointer.isFinger && event.detail === 1) pointer.isForAnother = false;
  // A third one is still meant for what took the first.
  clicked = { ...(moved || pointer.isForAnother ? clicked : pointer), at: event.timeStamp };
  // A finger's click goes to what lies there once it has left, such as the card beneath an arrow that went with it.
  const control = controlOf(event.target as Element);
  if (control !== pointer.control && nameOf(control) !== nameOf(pointer.control)) pointer.isForAnother = true;
  onPress(event);
  const last = moved;
  // One that can go no farther is off, and is kept all the same: its row's neighbour stands under the pointer now.
  if (!last?.control.matches(':disabled')) moved = undefined;
  last?.control.click();
}

/**
 * A held Enter presses once, as a held Space does by itself. A key that is pressed twice is meant for what had the focus at
 * first, as that was then, unless another key has moved it.
 */
function onKeyDown(event: KeyboardEvent): void {
  const { key, repeat, target } = event;
  const press = pressOf(event);
  const isHeldEnter = repeat && key === 'Enter' && !(target instanceof HTMLTextAreaElement);
  const presses = key === 'Enter' || key === ' ';
  const isSecond = lastKey.key === key && (repeat || press.at - lastKey.at < REACTION_MS);
  if (isHeldEnter || (presses && isSecond && !isUnchanged(press, lastKey))) refuse(event);
  else lastKey = { ...NO_PRESS, ...press, key };
}

if (typeof document !== 'undefined') {
  const onPointerDown = (event: PointerEvent) => {
    if (!isPressedAgain(event)) moved = undefined;
    const press = { ...pressOf(event), x: event.clientX, y: event.clientY };
    pointer = { ...press, isFinger: event.pointerType !== 'mouse', isForAnother: false };
    pointer.isForAnother = isForAnother(press);
    onPress(event);
  };
  addEventListener('pointerdown', onPointerDown, { capture: true });
  addEventListener('touchstart', onPress, { capture: true, passive: true });
  addEventListener('click', onClick, { capture: true });
  addEventListener('keydown', onKeyDown, { capture: true });
  // A press after something was filled in, as by a password manager, is no second one.
  const onInput = ({ target }: Event) => {
    if (!(target as Element).matches('[type=checkbox], [type=radio]')) clicked = NO_PRESS;
  };
  addEventListener('input', onInput, { capture: true });
}

/**
 * A view that has just come, or whose content has just moved, takes no presses that began before people could see it:
 * they were meant for what was there before. Where a finger would go on too soon, it waits for `readingMs` after the first
 * picture, and a mouse for as long as anybody needs to react. Meanwhile the view can be scrolled, and presses reach what lies
 * beneath its controls, as the second one of two does at the place of the first.
 */
export function ignoreEarlyPresses(view: unknown, readingMs = 0): Unsubscribe {
  const element = elementOf(view);
  let beneathFirst: HTMLElement[] = [];
  let timer: ReturnType<typeof setTimeout> | undefined;
  element.dataset.justShown = '';
  takesPressesFrom.set(element, Number.POSITIVE_INFINITY);
  const takeAll = () => {
    for (const { dataset } of beneathFirst) delete dataset.beneathPress;
  };
  const onRead = (first: PointerPress) => {
    delete element.dataset.justShown;
    const restMs = first.at + doublePressMs() - performance.now();
    if (restMs <= 0) return;
    beneathFirst = controlsAt(element, first);
    for (const { dataset } of beneathFirst) dataset.beneathPress = '';
    timer = setTimeout(takeAll, restMs);
  };
  const onDrawn = () => {
    const waitMs = pointer.isFinger ? readingMs : Math.min(readingMs, doublePressMs());
    takesPressesFrom.set(element, performance.now() + waitMs);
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
const controlsAt = (view: HTMLElement, { x, y }: PointerPress) =>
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
