import { flushEffects } from '#/platform/root';
import type { Unsubscribe } from '#/platform/subscription';

/** Only the back button may leave the page; Escape never does. */
export type BackPress = 'button' | 'escape';
type BackListener = (press: BackPress) => boolean;
const listeners: BackListener[] = [];

/**
 * Calls the newest listener first. A listener that returns `true` has handled the press, and the others aren't called.
 */
export function onBackPress(listener: BackListener): Unsubscribe {
  const own: BackListener = (press) => listener(press);
  listeners.push(own);
  return () => {
    const index = listeners.indexOf(own);
    if (index >= 0) listeners.splice(index, 1);
  };
}

function pressBack(press: BackPress): boolean {
  // Lets new screens and dialogs add their listeners first: on a busy device, their effects may still be pending.
  flushEffects();
  return [...listeners].reverse().some((listener) => {
    try {
      return listener(press);
    } catch (error) {
      console.warn('[back] a listener failed:', error instanceof Error ? error.message : 'unknown');
      return false;
    }
  });
}

/**
 * Guards are extra history entries. The browser's back button only moves through the history, so going back by one
 * guard counts as a press. At least two are needed, because a second press can arrive before a busy page has handled
 * the first. Every click and key press adds another, since browsers distrust entries added without user interaction:
 * Firefox skips them, and Safari leaves the page if the last entry is one.
 */
const MIN_GUARDS = 2;
const MAX_GUARDS = 10;
/** Keys that Firefox doesn't count as interaction. After a new entry for them, Back would also skip the one before. */
const WITHOUT_INTERACTION = ['Escape', 'Shift', 'Control', 'AltGraph', 'CapsLock', 'NumLock', 'ScrollLock'];
let guards = 0;

function addGuards(wanted: number): void {
  while (guards < Math.min(wanted, MAX_GUARDS)) history.pushState({ ...history.state, guards: ++guards }, '');
}

function readGuards(): number {
  return history.state?.guards ?? 0;
}

function onHistoryMove(): void {
  const presses = guards - readGuards();
  guards = readGuards();
  for (let press = 0; press < presses; press++) {
    if (pressBack('button')) continue;
    // No listener handled the press, so the browser leaves the page. If there is no earlier page in this tab, it stays
    // here, and the next click or key press adds the guards again.
    history.go(-guards - 1);
    return;
  }
  addGuards(MIN_GUARDS + 1);
}

if (typeof window !== 'undefined') {
  const onUse = () => {
    // Firefox offers to save whatever a password field contains when an entry is added. The first entry is needed all the
    // same: the browser may have filled the field in, and Back would leave the page.
    const fields = document.querySelectorAll<HTMLInputElement>('input[autocomplete$="-password"]');
    const isHeld = guards > MIN_GUARDS && [...fields].some(({ value }) => value);
    if (!isHeld) addGuards(Math.max(MIN_GUARDS, guards) + 1);
  };
  guards = readGuards();
  addGuards(MIN_GUARDS);
  window.addEventListener('popstate', onHistoryMove);
  window.addEventListener('click', onUse, true);
  window.addEventListener(
    'keydown',
    (event) => {
      // Not for the browser's own shortcuts: it may go back before the new entry counts, and one press would be two.
      const isShortcut = event.altKey || event.metaKey || event.key === 'BrowserBack';
      if (!isShortcut && !WITHOUT_INTERACTION.includes(event.key)) onUse();
      if (event.key === 'Escape' && !event.repeat && !event.isComposing) pressBack('escape');
    },
    true,
  );
}
