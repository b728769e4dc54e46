import type { Unsubscribe } from '#/platform/subscription';

interface Hold {
  surface: HTMLElement;
  /** Had the focus when the surface opened, and gets it back. */
  opener: Element | null;
}

/** Newest last: the last one has the keyboard. */
const holds: Hold[] = [];

const REACHABLE = 'a[href], button, input, select, textarea, [contenteditable=true], [tabindex]';

function usable(surface: Element, selector: string): HTMLElement[] {
  return [...surface.querySelectorAll<HTMLElement>(selector)].filter(
    (element) => !element.matches(':disabled, [inert] *') && element.checkVisibility(),
  );
}

/** Tab goes round inside the newest surface; the arrow keys go through a group of choices in it. */
function steer(event: KeyboardEvent) {
  const surface = holds.at(-1)?.surface;
  const from = document.activeElement;
  if (!surface || event.altKey || event.ctrlKey || event.metaKey) return;
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  const isInside = from !== null && surface.contains(from);
  if (step && isInside && from.getAttribute('role') === 'radio') {
    const choices = usable(from.closest('[role=radiogroup]') ?? surface, '[role=radio]');
    choices.at((choices.indexOf(from as HTMLElement) + step) % choices.length)?.focus();
  } else if (event.key === 'Tab') {
    const stops = usable(surface, REACHABLE).filter((element) => element.tabIndex >= 0);
    const ahead = event.shiftKey ? Node.DOCUMENT_POSITION_PRECEDING : Node.DOCUMENT_POSITION_FOLLOWING;
    // The browser finds the next one by itself, as long as there is one.
    if (isInside && stops.some((stop) => from.compareDocumentPosition(stop) & ahead)) return;
    (stops.at(event.shiftKey ? -1 : 0) ?? surface).focus();
  } else return;
  event.preventDefault();
}

/**
 * Gives the keyboard to a surface that opened over the rest, until the returned function is called; then the focus
 * goes back to where it was. The surface itself gets the focus, not its first control: that one may be a text field,
 * which would bring up an on-screen keyboard that nobody asked for.
 */
export function holdFocus(view: unknown): Unsubscribe {
  if (typeof HTMLElement === 'undefined' || !(view instanceof HTMLElement)) return () => {};
  const hold: Hold = { surface: view, opener: document.activeElement };
  if (holds.push(hold) === 1) document.addEventListener('keydown', steer);
  view.inert = false;
  view.tabIndex = -1;
  view.style.outline = 'none';
  if (!view.contains(document.activeElement)) view.focus({ preventScroll: true });

  return () => {
    const index = holds.indexOf(hold);
    if (index < 0) return;
    holds.splice(index, 1);
    if (holds.length === 0) document.removeEventListener('keydown', steer);
    // A surface opened from this one outlives it: what opened this one takes the focus in the end.
    for (const later of holds.slice(index)) if (view.contains(later.opener)) later.opener = hold.opener;
    const focused = document.activeElement;
    const gaveUp = focused === null || focused === document.body || view.contains(focused);
    // It may still be seen while it leaves, but nothing in it can be reached any more.
    view.inert = true;
    if (gaveUp && hold.opener instanceof HTMLElement) hold.opener.focus({ preventScroll: true });
  };
}

/** Brings what the keyboard has reached wholly into its row: browsers leave what is half seen at the side as it is. */
export function revealFocused(target: unknown): void {
  if (!(target instanceof Element) || !target.matches(':focus-visible')) return;
  target.scrollIntoView({ block: 'nearest', inline: 'nearest' });
}

/** How far a row is scrolled from its start in this very moment. Its scroll events tell that only with the next frame. */
export function sidewaysOffsetOf(scroller: unknown): number {
  return scroller instanceof Element ? Math.abs(scroller.scrollLeft) : 0;
}
