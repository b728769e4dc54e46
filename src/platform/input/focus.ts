import type { Unsubscribe } from '#/platform/subscription';
import { markTabStops, moveInGroup, tabStopsOf } from './focusGroups';
import { scrollByKey } from './keyScrolling';
import { listAround } from './lists';

interface Hold {
  surface: HTMLElement;
  /** What had the focus when the surface opened, and all around it: the first that is still there gets it back. */
  openers: HTMLElement[];
}

function withAllAround(control: Element | null): HTMLElement[] {
  if (!(control instanceof HTMLElement) || control === document.body) return [];
  return [control, ...withAllAround(control.parentElement)];
}

/** Newest last: the last one has the keyboard. */
const holds: Hold[] = [];

/** The page itself has the focus once a press has switched off the control that had it. */
let lastFocused: Element | undefined;

/** Tab goes round inside a surface. Answers whether it had to be led: else the browser finds the next stop by itself. */
function wrapTab(surface: HTMLElement, focused: Element, isBackwards: boolean): boolean {
  const ahead = isBackwards ? Node.DOCUMENT_POSITION_PRECEDING : Node.DOCUMENT_POSITION_FOLLOWING;
  const end = isBackwards ? -1 : 0;
  const from = focused === document.body ? lastFocused : focused;
  const next =
    from && surface.contains(from)
      ? tabStopsOf(surface).filter((stop) => from.compareDocumentPosition(stop) & ahead)
      : [];
  if (next.length > 0 && from === focused) return false;
  if (next.length === 0) markTabStops(null);
  (next.at(end) ?? tabStopsOf(surface).at(end) ?? surface).focus();
  return true;
}

/** What the keys do on every screen, unless a control has used them. */
function onKeyDown(event: KeyboardEvent): void {
  if (event.defaultPrevented || event.altKey || event.ctrlKey || event.metaKey) return;
  const surface = holds.at(-1)?.surface;
  const from = document.activeElement ?? document.body;
  if (event.key === 'Tab') markTabStops(from);
  const isUsed =
    event.key === 'Tab'
      ? surface && wrapTab(surface, from, event.shiftKey)
      : moveInGroup(from, event.key) || scrollByKey(event, from, surface ?? document.body);
  if (isUsed) event.preventDefault();
}

if (typeof document !== 'undefined') {
  document.addEventListener('keydown', onKeyDown);
  document.addEventListener('focusin', ({ target }) => {
    lastFocused = target as Element;
  });
}

/** Takes the focus without being a stop for Tab, and shows no line around it. */
function makeFocusable(view: HTMLElement): void {
  view.tabIndex = -1;
  view.style.outline = 'none';
}

/** A part of it at least. */
function isInSight(control: Element, list: Element): boolean {
  const [own, around] = [control.getBoundingClientRect(), list.getBoundingClientRect()];
  return own.bottom > around.top && own.top < around.bottom;
}

/**
 * Leaves the screen scrolled as it was. A row that has come in above meanwhile may push the control out of sight: whoever
 * uses the keyboard has it brought back, until they go on.
 */
function returnFocus(control: HTMLElement): void {
  control.focus({ preventScroll: true });
  const list = control.matches(':focus-visible') && listAround(control);
  const content = list && isInSight(control, list) && list.firstElementChild;
  if (!content) return;
  const growth = new ResizeObserver(() => revealFocused(control));
  growth.observe(content);
  const goesOn = new AbortController();
  const stop = () => {
    growth.disconnect();
    goesOn.abort();
  };
  for (const deed of ['keydown', 'pointerdown', 'wheel']) {
    addEventListener(deed, stop, { capture: true, passive: true, signal: goesOn.signal });
  }
}

/**
 * Gives the focus to a screen that has come, or to the control on it that had it before. Under an open sheet it waits
 * until that has closed.
 */
export function focusScreen(screen: HTMLElement, control?: HTMLElement): void {
  makeFocusable(screen);
  if (screen.contains(document.activeElement)) return;
  const target = control?.isConnected ? control : screen;
  if (holds[0]) holds[0].openers = withAllAround(target);
  else returnFocus(target);
}

/**
 * What the keys mean in a surface that has just opened: the chosen one of its options, or its only button. Else the
 * surface itself has the focus and not its first control, which may be a text field, and that would bring up an
 * on-screen keyboard that nobody asked for.
 */
function firstFocusOf(surface: HTMLElement): HTMLElement {
  markTabStops(null);
  const stops = tabStopsOf(surface);
  const chosen = stops.filter((stop) => stop.matches('[role=radio][aria-checked=true]'));
  const target = chosen.length === 1 ? chosen[0] : stops.length === 1 ? stops[0] : undefined;
  return target && !surface.querySelector('input, textarea') ? target : surface;
}

/**
 * Gives the keyboard to a surface that opened over the rest, until the returned function is called; then the focus
 * goes back to where it was.
 */
export function holdFocus(view: unknown): Unsubscribe {
  if (typeof HTMLElement === 'undefined' || !(view instanceof HTMLElement)) return () => {};
  const hold: Hold = { surface: view, openers: withAllAround(document.activeElement) };
  holds.push(hold);
  view.inert = false;
  makeFocusable(view);
  if (!view.contains(document.activeElement)) firstFocusOf(view).focus({ preventScroll: true });

  return () => {
    const index = holds.indexOf(hold);
    if (index < 0) return;
    holds.splice(index, 1);
    // A surface opened from this one outlives it: what opened this one takes the focus in the end.
    for (const later of holds.slice(index)) if (later.openers.includes(view)) later.openers = hold.openers;
    const focused = document.activeElement;
    const gaveUp = focused === null || focused === document.body || view.contains(focused);
    // It may still be seen while it leaves, but nothing in it can be reached any more.
    view.inert = true;
    const opener = hold.openers.find((element) => element.isConnected);
    if (!gaveUp || !opener) return;
    if (opener === hold.openers[0]) return returnFocus(opener);
    // The control is gone with its row, for one, and Tab goes on from there.
    makeFocusable(opener);
    opener.focus({ preventScroll: true });
  };
}

/**
 * A page that opens within a screen takes the focus; the returned function gives it back to the page's opener. Where the
 * page stood in place of its opener, that is drawn anew and known by its name.
 */
export function borrowFocus(view: unknown): Unsubscribe {
  if (typeof HTMLElement === 'undefined' || !(view instanceof HTMLElement)) return () => {};
  const opener = document.activeElement === document.body ? lastFocused : document.activeElement;
  const name = opener?.getAttribute('aria-label');
  focusScreen(view);
  // Afterwards: the opener can take the focus only once it is shown again.
  return () =>
    queueMicrotask(() => {
      const focused = document.activeElement;
      if (focused !== document.body && !view.contains(focused)) return;
      const drawnAnew = name && view.querySelector(`[aria-label="${CSS.escape(name)}"]`);
      const target = opener?.isConnected ? opener : drawnAnew || view;
      if (target instanceof HTMLElement) target.focus({ preventScroll: true });
    });
}

/** Props of a view: a press on it leaves the focus in the text field, and so a phone's keyboard where it is. */
export const KEEPS_FOCUS: object = { onMouseDown: (event: MouseEvent) => event.preventDefault() };

/** Not by a press of the mouse. */
export const isReachedByKeyboard = (target: unknown): target is Element =>
  target instanceof Element && target.matches(':focus-visible');

export const holdsKeyboardFocus = (view: unknown): boolean =>
  view instanceof Element && isReachedByKeyboard(document.activeElement) && view.contains(document.activeElement);

/** Brings what the keyboard has reached wholly into its row: browsers leave what is half seen at the side as it is. */
export function revealFocused(target: unknown): void {
  if (isReachedByKeyboard(target)) target.scrollIntoView({ block: 'nearest', inline: 'nearest' });
}

/** How far a row is scrolled from its start in this very moment. Its scroll events tell that only with the next frame. */
export function sidewaysOffsetOf(scroller: unknown): number {
  return scroller instanceof Element ? Math.abs(scroller.scrollLeft) : 0;
}
