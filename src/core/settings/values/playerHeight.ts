import { screenSize } from '#/platform/device/screen';

const USUAL_HEIGHT = 411;

/** The player's height in landscape, whatever the current orientation. */
export function landscapePlayerHeightDp(readScreen = screenSize): number {
  const size = readScreen();
  const height = size ? Math.min(size.width, size.height) : Number.NaN;
  return Number.isFinite(height) && height > 0 ? height : USUAL_HEIGHT;
}
