import { onScreenChange, requestOrientation, screenSize } from '#/platform/device/screen';
import type { Unsubscribe } from '#/platform/subscription';

const TABLET_SHORTEST_SIDE = 600;

/** While the player shows, its landscape lock outlives a device that is folded or unfolded. */
let playerLocked = false;

function isTabletDevice(): boolean {
  const screen = screenSize();
  return screen !== undefined && Math.min(screen.width, screen.height) >= TABLET_SHORTEST_SIDE;
}

/** Phones stay upright, tablets turn as they are held. */
export async function applyBaseOrientation(): Promise<void> {
  playerLocked = false;
  await requestOrientation(isTabletDevice() ? 'free' : 'portrait').catch(() => undefined);
}

export async function lockPlayerOrientation(): Promise<void> {
  playerLocked = true;
  await requestOrientation('landscape').catch(() => undefined);
}

/** Folding devices change from phone to tablet and back while the app runs. */
export function watchDeviceClass(): Unsubscribe {
  let wasTablet = isTabletDevice();
  return onScreenChange(() => {
    const isTablet = isTabletDevice();
    if (isTablet === wasTablet) return;
    wasTablet = isTablet;
    if (!playerLocked) void applyBaseOrientation();
  });
}
