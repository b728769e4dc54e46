import { PixelRatio, useWindowDimensions } from 'react-native';
import { scaleForTablet } from '#/cards/artwork/scaleForTablet';
import { isTabletWindow, TABLET_BREAKPOINT } from '#/ui/layout/useResponsiveLayout';

const COLUMN_WIDTH = 900;
const SIDE_PADDING = 20;

export const LOGO_HEIGHT = 60;

interface DetailsLayout {
  isTablet: boolean;
  /** Whether the window is wide enough to centre the buttons. Otherwise, they fill the line. */
  hasFreeLine: boolean;
  /** Side padding of the text column. Rows of cards start there too, but extend to the window's edge. */
  edge: number;
  heroHeight: number;
  logoWidth: number;
  /** The window's width in device pixels. */
  pixelWidth: number;
}

/** Sizes shared by a title's page, its skeleton and a person's page. */
export function useDetailsLayout(): DetailsLayout {
  const { width, height } = useWindowDimensions();
  const isTablet = isTabletWindow(width, height);
  return {
    isTablet,
    hasFreeLine: width >= TABLET_BREAKPOINT,
    edge: scaleForTablet(SIDE_PADDING) + Math.max(0, Math.round((width - COLUMN_WIDTH) / 2)),
    heroHeight: PixelRatio.roundToNearestPixel(0.55 * height),
    logoWidth: Math.min(0.6 * width, 420),
    pixelWidth: Math.round(width * PixelRatio.get()),
  };
}
