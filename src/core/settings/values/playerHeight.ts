import { screenSize } from '#/platform/device/screen';

const USUAL_HEIGHT = 411;

/** How high the player is when the device lies on its side, whichever way it is held now. */
export function landscapePlayerHeightDp(readScreen = screenSize): number {
  const size = readScreen();
  const height = size ? Math.min(size.width, size.height) : Number.NaN;
  return Number.isFinite(height) && height > 0 ? height : USUAL_HEIGHT;
}
