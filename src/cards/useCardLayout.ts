import { type ResponsiveLayout, responsiveLayout, useResponsiveLayout } from '#/ui/layout/useResponsiveLayout';

/** The layout that cards follow. In a window too low for a tablet's, they are as large as on a phone held upright. */
export function useCardLayout(): ResponsiveLayout {
  const layout = useResponsiveLayout();
  const { width, height, isTablet } = layout;
  return !isTablet && width > height ? responsiveLayout(height, width) : layout;
}
