import { onScreenChange, requestOrientation, screenSize } from '#/platform/device/screen';
import type { Unsubscribe } from '#/platform/subscription';

const TABLET_SHORTEST_SIDE = 600;

/** Whether the player has locked the screen to landscape. Folding or unfolding the device doesn't change that. */
let playerLocked = false;

function isTabletDevice(): boolean {
  const screen = screenSize();
  return screen !== undefined && Math.min(screen.width, screen.height) >= TABLET_SHORTEST_SIDE;
}

/** Locks phones to portrait. Tablets rotate freely. */
export async function applyBaseOrientation(): Promise<void> {
  playerLocked = false;
  await requestOrientation(isTabletDevice() ? 'free' : 'portrait').catch(() => undefined);
}

export async function lockPlayerOrientation(): Promise<void> {
  playerLocked = true;
  await requestOrientation('landscape').catch(() => undefined);
}

/** Reapplies the orientation when a foldable changes between phone and tablet size. */
export function watchDeviceClass(): Unsubscribe {
  let wasTablet = isTabletDevice();
  return onScreenChange(() => {
    const isTablet = isTabletDevice();
    if (isTablet === wasTablet) return;
    wasTablet = isTablet;
    if (!playerLocked) void applyBaseOrientation();
  });
}
