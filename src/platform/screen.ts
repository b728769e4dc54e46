import type { Unsubscribe } from './subscription';

/** The whole screen in units, apart from the window's size; undefined when unreadable. */
export function screenSize(): { width: number; height: number } | undefined {
  return typeof screen === 'undefined' ? undefined : { width: screen.width, height: screen.height };
}

/** Told whenever the screen may have another size: a folding device opened or closed, a window on another monitor. */
export function onScreenChange(listener: () => void): Unsubscribe {
  if (typeof addEventListener === 'undefined') return () => undefined;
  const own = () => listener();
  addEventListener('resize', own);
  return () => removeEventListener('resize', own);
}

export type OrientationWish = 'portrait' | 'landscape' | 'free';

/** Settles either way, and soon: desktops and pages outside full screen can't turn. */
export async function wishOrientation(wish: OrientationWish): Promise<void> {
  const orientation = typeof screen === 'undefined' ? undefined : screen.orientation;
  try {
    if (wish === 'free') orientation?.unlock();
    else await orientation?.lock(wish);
  } catch {
    // The device keeps the orientation it has.
  }
}

/** The colour behind everything the app draws. */
export function setRootBackground(color: string): void {
  if (typeof document === 'undefined') return;
  document.body.style.backgroundColor = color;
  document.querySelector('meta[name="theme-color"]')?.setAttribute('content', color);
}
