import type { ResponsiveLayout } from '#/ui/layout/useResponsiveLayout';

/** Maximum width of a row on Home. In portrait, it is that of other screens' content. */
export const homeRowWidth = ({ width, height, contentMaxWidth }: ResponsiveLayout): number =>
  width > height ? width : contentMaxWidth;
