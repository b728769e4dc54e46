import type { Unsubscribe } from '#/platform/subscription';
import { markTabStops, moveInGroup, tabStopsOf } from './focusGroups';
import { scrollByKey, scrollByWheel } from './keyScrolling';
import { closestScrollable, isScrollable } from './lists';

interface Hold {
  surface: HTMLElement;
  /**
   * The element that had the focus when the surface opened, and its ancestors. The first one that still exists gets the
   * focus back.
   */
  openers: HTMLElement[];
}

function withAncestors(control: Element | null): HTMLElement[] {
  if (!(control instanceof HTMLElement) || control === document.body) return [];
  return [control, ...withAncestors(control.parentElement)];
}

/** Open surfaces, such as sheets and dialogs, newest last. The last one has the keyboard focus. */
const holds: Hold[] = [];

/** Tab continues from here after the focused control was disabled, which moves the focus to the body. */
let lastFocused: Element | undefined;

/** Whether the last focused control showed its focus, as browsers do for keyboard users. */
let showsFocus = true;

/** Keeps Tab inside a surface. Returns false if the browser's default already moves to the right control. */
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

/**
 * React Native Web presses a `combobox` only on Enter. Turns Space and the up and down arrows into Enter, so that they
 * open its list too. Returns whether the key was handled.
 */
function pressCombobox({ type, key }: KeyboardEvent, from: Element): boolean {
  const opensList = from.matches('[role=combobox]') && [' ', 'ArrowDown', 'ArrowUp'].includes(key);
  if (opensList) from.dispatchEvent(new KeyboardEvent(type, { key: 'Enter', bubbles: true }));
  return opensList;
}

/** Moves the focus, opens a list or scrolls, unless a control has already handled the key. */
function onKeyDown(event: KeyboardEvent): void {
  if (event.defaultPrevented || event.altKey || event.ctrlKey || event.metaKey) return;
  const surface = holds.at(-1)?.surface;
  const from = document.activeElement ?? document.body;
  if (event.key === 'Tab') markTabStops(from);
  const isUsed =
    event.key === 'Tab'
      ? surface && wrapTab(surface, from, event.shiftKey)
      : moveInGroup(from, event.key) ||
        pressCombobox(event, from) ||
        scrollByKey(event, from, surface ?? document.body);
  if (isUsed) event.preventDefault();
}

/**
 * Ends the selection on a press, which browsers only do if the pressed element can be selected. Shift extends it, and on
 * a Mac, Ctrl opens its menu.
 */
function endSelection({ button, shiftKey, ctrlKey, defaultPrevented, target, offsetX }: MouseEvent): void {
  const pressed = target as Element;
  // The focused text field keeps the focus, but would lose its caret.
  const isOnScrollBar = isScrollable(pressed) && offsetX >= pressed.clientWidth;
  if (button === 0 && !shiftKey && !ctrlKey && !defaultPrevented && !isOnScrollBar) getSelection()?.empty();
}

if (typeof document !== 'undefined') {
  document.addEventListener('keydown', onKeyDown);
  const onWheel = (event: WheelEvent) => scrollByWheel(event, holds.at(-1)?.surface ?? document.body);
  document.addEventListener('wheel', onWheel, { passive: true });
  document.addEventListener('mousedown', endSelection);
  document.addEventListener('keyup', (event) => pressCombobox(event, event.target as Element));
  document.addEventListener('focusin', ({ target }) => {
    lastFocused = target as Element;
    showsFocus = isFocusVisible(target);
  });
}

/** Makes `view` focusable by script, but not by Tab, and without an outline. */
function makeFocusable(view: HTMLElement): void {
  view.tabIndex = -1;
  view.style.outline = 'none';
}

/** Whether the control is at least partly visible. */
function isPartlyVisible(control: Element, list: Element): boolean {
  const [own, around] = [control.getBoundingClientRect(), list.getBoundingClientRect()];
  return own.bottom > around.top && own.top < around.bottom;
}

/**
 * Focuses the control without scrolling. Content that loads above it may still push it out of view, so for keyboard
 * users it is scrolled back until their next input.
 */
function returnFocus(control: HTMLElement): void {
  // Otherwise browsers would take whoever presses Escape for a keyboard user.
  control.focus({ preventScroll: true, focusVisible: showsFocus });
  const list = control.matches(':focus-visible') && closestScrollable(control);
  const content = list && isPartlyVisible(control, list) && list.firstElementChild;
  if (!content) return;
  const growth = new ResizeObserver(() => revealFocused(control));
  growth.observe(content);
  const nextInput = new AbortController();
  const stop = () => {
    growth.disconnect();
    nextInput.abort();
  };
  for (const type of ['keydown', 'pointerdown', 'wheel']) {
    addEventListener(type, stop, { capture: true, passive: true, signal: nextInput.signal });
  }
}

/**
 * Names the screen by its heading, so that screen readers speak that when it gets the focus. Returns false if it has none
 * yet.
 */
function nameByHeading(screen: HTMLElement): boolean {
  const heading = [...screen.querySelectorAll('h1')].find((one) => one.checkVisibility());
  if (!heading) return false;
  heading.id ||= crypto.randomUUID();
  screen.setAttribute('aria-labelledby', heading.id);
  return true;
}

/**
 * Screen readers don't speak a name that the focused group gets later. Returns an element in the screen that has the
 * focus until the heading has loaded.
 */
function placeholderUntilNamed(screen: HTMLElement): HTMLElement {
  const placeholder = document.createElement('div');
  makeFocusable(placeholder);
  screen.prepend(placeholder);
  // Not on `blur`: that comes when the user switches to another window, and doesn't come while they are there.
  const loading = new MutationObserver(() => {
    const hasFocus = document.activeElement === placeholder;
    if (hasFocus && !nameByHeading(screen)) return;
    if (hasFocus) returnFocus(screen);
    loading.disconnect();
    placeholder.remove();
  });
  loading.observe(screen, { childList: true, subtree: true });
  return placeholder;
}

/**
 * Focuses a new screen, or the control on it that had the focus before. If a sheet is open, this happens when the sheet
 * closes.
 */
export function focusScreen(screen: HTMLElement, control?: HTMLElement): void {
  makeFocusable(screen);
  if (screen.contains(document.activeElement)) return;
  // Without the role, screen readers read the whole page in Chromium, and say only "clickable" in Firefox.
  screen.role = 'group';
  const isNamed = nameByHeading(screen);
  const target = control?.isConnected ? control : isNamed || holds[0] ? screen : placeholderUntilNamed(screen);
  if (holds[0]) holds[0].openers = withAncestors(target);
  else returnFocus(target);
}

/**
 * The element to focus in a surface that has just opened: the selected radio button, or the only button. Otherwise the
 * surface itself, since its first control may be a text field, whose focus would open the on-screen keyboard.
 */
function firstFocusOf(surface: HTMLElement): HTMLElement {
  markTabStops(null);
  const stops = tabStopsOf(surface);
  const chosen = stops.filter((stop) => stop.matches('[role=radio][aria-checked=true]'));
  const target = chosen.length === 1 ? chosen[0] : stops.length === 1 ? stops[0] : undefined;
  return target && !surface.querySelector('input, textarea') ? target : surface;
}

/**
 * Moves the focus into a surface that opened over the page, and keeps it there. The returned function moves it back to
 * where it was.
 */
export function trapFocus(view: unknown): Unsubscribe {
  if (typeof HTMLElement === 'undefined' || !(view instanceof HTMLElement)) return () => {};
  const hold: Hold = { surface: view, openers: withAncestors(document.activeElement) };
  holds.push(hold);
  view.inert = false;
  makeFocusable(view);
  if (!view.contains(document.activeElement)) firstFocusOf(view).focus({ preventScroll: true });

  return () => {
    const index = holds.indexOf(hold);
    if (index < 0) return;
    holds.splice(index, 1);
    // Surfaces opened from this one may stay open longer: they then return the focus to this one's openers.
    for (const later of holds.slice(index)) if (later.openers.includes(view)) later.openers = hold.openers;
    const focused = document.activeElement;
    const hadFocus = focused === null || focused === document.body || view.contains(focused);
    // Disables the surface, which may still be visible during its exit animation.
    view.inert = true;
    const opener = hold.openers.find((element) => element.isConnected);
    if (!hadFocus || !opener) return;
    if (opener === hold.openers[0]) return returnFocus(opener);
    // The control was removed, for example with its row. Tab continues from its nearest remaining ancestor.
    makeFocusable(opener);
    opener.focus({ preventScroll: true });
  };
}

/**
 * Focuses a page that opens within a screen. The returned function moves the focus back to the control that opened the
 * page or, if that was unmounted, to the one with the same `aria-label`.
 */
export function focusOpenedPage(view: unknown): Unsubscribe {
  if (typeof HTMLElement === 'undefined' || !(view instanceof HTMLElement)) return () => {};
  const opener = document.activeElement === document.body ? lastFocused : document.activeElement;
  const name = opener?.getAttribute('aria-label');
  focusScreen(view);
  // Deferred, because the opener can only be focused once it is visible again.
  return () =>
    queueMicrotask(() => {
      const focused = document.activeElement;
      if (focused !== document.body && !view.contains(focused)) return;
      const rerendered = name && view.querySelector(`[aria-label="${CSS.escape(name)}"]`);
      const target = opener?.isConnected ? opener : rerendered || view;
      if (target instanceof HTMLElement) target.focus({ preventScroll: true });
    });
}

/** View props: pressing the view leaves the focus in the text field, so that a phone's keyboard stays open. */
export const KEEPS_FOCUS: object = { onMouseDown: (event: MouseEvent) => event.preventDefault() };

/** Whether the element has the focus by keyboard, not by a mouse press. */
export const isFocusVisible = (target: unknown): target is Element =>
  target instanceof Element && target.matches(':focus-visible');

export const hasVisibleFocusWithin = (view: unknown): boolean =>
  view instanceof Element && isFocusVisible(document.activeElement) && view.contains(document.activeElement);

/** Scrolls an element with keyboard focus fully into view. Browsers don't if it is only cut off at the side. */
export function revealFocused(target: unknown): void {
  if (isFocusVisible(target)) target.scrollIntoView({ block: 'nearest', inline: 'nearest' });
}

/** The row's current scroll offset from its start, which scroll events report one frame late. */
export function horizontalOffsetOf(scroller: unknown): number {
  return scroller instanceof Element ? Math.abs(scroller.scrollLeft) : 0;
}
