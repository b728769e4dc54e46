import { type ResponsiveLayout, responsiveLayout, useResponsiveLayout } from '#/ui/layout/useResponsiveLayout';

/** The layout for cards. A phone in landscape uses its portrait layout, so that cards keep their size. */
export function useCardLayout(): ResponsiveLayout {
  const layout = useResponsiveLayout();
  const { width, height, isTablet } = layout;
  return !isTablet && width > height ? responsiveLayout(height, width) : layout;
}
