import type { Unsubscribe } from '#/platform/subscription';

/** Smaller changes of the visible part come from the browser's own bars. */
const LEAST_KEYBOARD = 100;

/**
 * Told where the on-screen keyboard's top edge stands once it shows, in units from the window's top, and null once it
 * is gone. A computer's own keyboard covers nothing and is never told about.
 */
export function onKeyboard(listener: (topEdge: number | null) => void): Unsubscribe {
  const visible = typeof visualViewport === 'undefined' ? null : visualViewport;
  if (!visible) return () => {};
  let shown = false;
  const onResize = () => {
    const covers = window.innerHeight - visible.height * visible.scale >= LEAST_KEYBOARD;
    if (covers) listener(visible.offsetTop + visible.height);
    else if (shown) listener(null);
    shown = covers;
  };
  visible.addEventListener('resize', onResize);
  return () => visible.removeEventListener('resize', onResize);
}
