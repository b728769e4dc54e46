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
 * moving down onto one of them is a press. There are two at least, because a second press can come before a busy page
 * has answered the first.
 *
 * Firefox passes by entries on which the user has done nothing, and Safari leaves a page whose last entry came without
 * the user. So every click and key lays one more: whoever went some screens deep finds as many guards on the way back.
 */
const FEWEST_GUARDS = 2;
const MOST_GUARDS = 10;
let guards = 0;

function layGuards(wanted: number): void {
  while (guards < Math.min(wanted, MOST_GUARDS)) history.pushState({ ...history.state, guards: ++guards }, '');
}

function readGuards(): number {
  return history.state?.guards ?? 0;
}

function onHistoryMove(): void {
  const presses = guards - readGuards();
  guards = readGuards();
  for (let press = 0; press < presses; press++) {
    if (pressBack('button')) continue;
    // Nobody wants it, so the user leaves. Where the page is the tab's first, the browser stays, and a click or key lays
    // the guards again.
    history.go(-guards - 1);
    return;
  }
  layGuards(FEWEST_GUARDS + 1);
}

if (typeof window !== 'undefined') {
  const onUse = () => layGuards(Math.max(FEWEST_GUARDS, guards) + 1);
  guards = readGuards();
  layGuards(FEWEST_GUARDS);
  window.addEventListener('popstate', onHistoryMove);
  window.addEventListener('click', onUse, true);
  window.addEventListener(
    'keydown',
    (event) => {
      onUse();
      if (event.key === 'Escape' && !event.repeat && !event.isComposing) pressBack('escape');
    },
    true,
  );
}
