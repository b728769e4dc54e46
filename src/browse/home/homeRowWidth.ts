import type { ResponsiveLayout } from '#/ui/layout/useResponsiveLayout';

/** Maximum width of a row on Home: the whole window in landscape, the usual content width in portrait. */
export const homeRowWidth = ({ width, height, contentMaxWidth }: ResponsiveLayout): number =>
  width > height ? width : contentMaxWidth;
