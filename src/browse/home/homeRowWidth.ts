import type { ResponsiveLayout } from '#/ui/layout/useResponsiveLayout';

/** The widest that a row of Home may be: a tablet held upright keeps it to the column of its other screens. */
export const homeRowWidth = ({ width, height, contentMaxWidth }: ResponsiveLayout): number =>
  width > height ? width : contentMaxWidth;
