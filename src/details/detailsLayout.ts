import { PixelRatio, useWindowDimensions } from 'react-native';
import { scaleForTablet } from '#/cards/artwork/scaleForTablet';
import { isTabletWindow, TABLET_BREAKPOINT } from '#/ui/layout/useResponsiveLayout';

const COLUMN_WIDTH = 900;
const SIDE_PADDING = 20;

export const LOGO_HEIGHT = 60;

interface DetailsLayout {
  isTablet: boolean;
  /** The buttons stand in the middle, as wide as their words; else they share the line. */
  hasFreeLine: boolean;
  /** From the window's sides to the column of texts. Rows of cards begin there too, and run on to the window's side. */
  edge: number;
  heroHeight: number;
  logoWidth: number;
  /** The window's width in pixels of the device. */
  pixelWidth: number;
}

/** The measures that a title's page, its loading view and a person's page share. */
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
