import type { Unsubscribe } from '#/platform/subscription';

/** Size of the whole screen, not of the window. Undefined if unknown. */
export function screenSize(): { width: number; height: number } | undefined {
  return typeof screen === 'undefined' ? undefined : { width: screen.width, height: screen.height };
}

/** Calls `listener` when the screen size may have changed: a foldable opens, or the window moves to another monitor. */
export function onScreenChange(listener: () => void): Unsubscribe {
  if (typeof addEventListener === 'undefined') return () => undefined;
  const own = () => listener();
  addEventListener('resize', own);
  return () => removeEventListener('resize', own);
}

type Orientation = 'portrait' | 'landscape' | 'free';

let requested: Orientation = 'free';

/** Does nothing where the orientation can't be locked: on desktops, and on phones outside full screen. */
export async function requestOrientation(next: Orientation): Promise<void> {
  requested = next;
  const orientation = typeof screen === 'undefined' ? undefined : screen.orientation;
  try {
    if (requested === 'free') orientation?.unlock();
    else await orientation?.lock(requested);
  } catch {
    // The device keeps its orientation.
  }
}

if (typeof document !== 'undefined') document.addEventListener('fullscreenchange', () => requestOrientation(requested));

export function setRootBackground(color: string): void {
  if (typeof document === 'undefined') return;
  document.body.style.backgroundColor = color;
  document.querySelector('meta[name="theme-color"]')?.setAttribute('content', color);
}
