import type { Unsubscribe } from './subscription';

type BackListener = () => boolean;
const listeners: BackListener[] = [];

/** Asked newest first; `true` means that the press is dealt with and nobody else is asked. */
export function onBackPress(listener: BackListener): Unsubscribe {
  const own: BackListener = () => listener();
  listeners.push(own);
  return () => {
    const index = listeners.indexOf(own);
    if (index >= 0) listeners.splice(index, 1);
  };
}

/** A press of the device's back button. Answers whether anyone dealt with it. */
export function pressBack(): boolean {
  return [...listeners].reverse().some((listener) => listener());
}

/**
 * In the browser that button is Escape and the history's way back. The app always stands on a history entry of its
 * own, so that going back is a press of the button and never leaves the page by surprise.
 */
if (typeof window !== 'undefined') {
  const standOnOwnEntry = () => history.pushState({ kinzo: true }, '');
  if (!history.state?.kinzo) standOnOwnEntry();
  window.addEventListener('popstate', () => {
    standOnOwnEntry();
    pressBack();
  });
  window.addEventListener('keydown', (event) => {
    if (event.key === 'Escape' && !event.repeat && !event.isComposing && !event.defaultPrevented) pressBack();
  });
}
