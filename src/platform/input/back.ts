import { flushEffects } from '#/platform/root';
import type { Unsubscribe } from '#/platform/subscription';

/** The back button may also lead out of the page. Escape does not. */
export type BackPress = 'button' | 'escape';
type BackListener = (press: BackPress) => boolean;
const listeners: BackListener[] = [];

/** Asked newest first; `true` means that the press is dealt with and nobody else is asked. */
export function onBackPress(listener: BackListener): Unsubscribe {
  const own: BackListener = (press) => listener(press);
  listeners.push(own);
  return () => {
    const index = listeners.indexOf(own);
    if (index >= 0) listeners.splice(index, 1);
  };
}

/** Answers whether anyone dealt with the press. */
function pressBack(press: BackPress): boolean {
  // On a busy device a press can overtake the effect in which a new screen or dialog begins to listen.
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
 * The browser's back button only ever moves through the page's history. So the page lays guard entries over its own:
 * moving down onto one of them is a press, and the guards are laid anew when somebody dealt with it. There are two,
 * because a second press can come before a busy page has answered the first.
 */
const GUARDS = 2;
let guards = 0;

function layGuards(): void {
  while (guards < GUARDS) history.pushState({ ...history.state, guards: ++guards }, '');
}

function readGuards(): number {
  return history.state?.guards ?? 0;
}

function onHistoryMove(): void {
  const presses = guards - readGuards();
  guards = readGuards();
  for (let press = 0; press < presses; press++) {
    if (pressBack('button')) continue;
    // Nobody wants it, so the user leaves. Where the page is the tab's first, the browser stays, and a touch or key
    // lays the guards again.
    history.go(-guards - 1);
    return;
  }
  layGuards();
}

if (typeof window !== 'undefined') {
  guards = readGuards();
  layGuards();
  window.addEventListener('popstate', onHistoryMove);
  window.addEventListener('pointerdown', layGuards, true);
  window.addEventListener(
    'keydown',
    (event) => {
      layGuards();
      if (event.key === 'Escape' && !event.repeat && !event.isComposing) pressBack('escape');
    },
    true,
  );
}
