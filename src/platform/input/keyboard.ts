import type { Unsubscribe } from '#/platform/subscription';

/** Smaller changes of the visual viewport are caused by the browser's toolbars. */
const MIN_KEYBOARD_HEIGHT = 100;

/**
 * Calls `listener` with the y position of the on-screen keyboard's top edge when it opens or resizes, and with null
 * when it closes. Physical keyboards are ignored.
 */
export function onVirtualKeyboardChange(listener: (topEdge: number | null) => void): Unsubscribe {
  const visible = typeof visualViewport === 'undefined' ? null : visualViewport;
  if (!visible) return () => {};
  let shown = false;
  const onResize = () => {
    const covers = window.innerHeight - visible.height * visible.scale >= MIN_KEYBOARD_HEIGHT;
    if (covers) listener(visible.offsetTop + visible.height);
    else if (shown) listener(null);
    shown = covers;
  };
  visible.addEventListener('resize', onResize);
  return () => visible.removeEventListener('resize', onResize);
}
