import { useWindowDimensions } from 'react-native';
import { TABLET_UI_SCALE } from './tabletUiScale';

export const TABLET_BREAKPOINT = 600;

export interface ResponsiveLayout {
  width: number;
  height: number;
  isTablet: boolean;
  /** Wide enough for two columns, and for sheets that are narrower than the window: tablets, and phones on their side. */
  isWide: boolean;
  /** Whether the window is so low that fixed headers would leave a list no room, as in a strongly zoomed browser. */
  isLow: boolean;
  columns: number;
  contentMaxWidth: number;
  /** Width of a card in a grid. `padding` and `gap` are the values before scaling for tablets. */
  gridCardWidth(padding: number, gap: number): number;
}

/** Windows below this height count as phones in landscape. Browser windows on a computer are rarely as low. */
const MIN_TABLET_HEIGHT = 480;
const MIN_HEIGHT_WITH_ROOM = 300;

export function isTabletWindow(width: number, height: number): boolean {
  return width >= TABLET_BREAKPOINT && height >= MIN_TABLET_HEIGHT;
}

const BASE_COLUMNS = [
  { below: 840, columns: 4 },
  { below: 1100, columns: 5 },
  { below: 1400, columns: 6 },
];

/** Tablets get enough columns to keep posters below 40% of the window's height, but at most eight. */
function tabletGrid(width: number, height: number) {
  const contentMaxWidth = Math.min(width, width >= 1400 ? 1700 : 1100);
  const base = BASE_COLUMNS.find((step) => width < step.below)?.columns ?? 7;
  const tallestPoster = height * 0.4;
  const needed = Math.ceil(contentMaxWidth / (tallestPoster / 1.5));
  return { contentMaxWidth, columns: Math.min(8, Math.max(base, needed)) };
}

/** Three columns in portrait. More in landscape, so that the cards keep about the same size. */
const phoneGrid = (width: number, height: number) => ({
  contentMaxWidth: width,
  columns: Math.round((3 * width) / Math.min(width, height)),
});

export function responsiveLayout(width: number, height: number): ResponsiveLayout {
  const isTablet = isTabletWindow(width, height);
  const { columns, contentMaxWidth } = isTablet ? tabletGrid(width, height) : phoneGrid(width, height);
  return {
    width,
    height,
    isTablet,
    isWide: width >= TABLET_BREAKPOINT,
    isLow: height < MIN_HEIGHT_WITH_ROOM,
    columns,
    contentMaxWidth,
    gridCardWidth: (padding, gap) =>
      (contentMaxWidth - 2 * padding * TABLET_UI_SCALE - (columns - 1) * gap * TABLET_UI_SCALE) / columns,
  };
}

export function useResponsiveLayout(): ResponsiveLayout {
  const { width, height } = useWindowDimensions();
  return responsiveLayout(width, height);
}
