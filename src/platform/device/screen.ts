import type { Unsubscribe } from '#/platform/subscription';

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

type Orientation = 'portrait' | 'landscape' | 'free';

let requested: Orientation = 'free';

/** Settles either way, and soon: desktops can't turn, and phones only in full screen. */
export async function requestOrientation(next: Orientation): Promise<void> {
  requested = next;
  const orientation = typeof screen === 'undefined' ? undefined : screen.orientation;
  try {
    if (requested === 'free') orientation?.unlock();
    else await orientation?.lock(requested);
  } catch {
    // The device keeps the orientation it has.
  }
}

if (typeof document !== 'undefined') document.addEventListener('fullscreenchange', () => requestOrientation(requested));

/** The colour behind everything the app draws. */
export function setRootBackground(color: string): void {
  if (typeof document === 'undefined') return;
  document.body.style.backgroundColor = color;
  document.querySelector('meta[name="theme-color"]')?.setAttribute('content', color);
}
