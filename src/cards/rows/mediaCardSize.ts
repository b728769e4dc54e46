import { type CardSize, type PosterShape, rowCardSize } from '#/ui/layout/cardShape';
import type { ResponsiveLayout } from '#/ui/layout/useResponsiveLayout';

/** Padding beside a row and gap between its cards, before scaling for tablets. */
export const MEDIA_ROW_EDGE = 16;
export const MEDIA_ROW_GAP = 12;

/** Three posters fill the width of a phone. */
export const mediaCardSize = (
  { gridCardWidth }: Pick<ResponsiveLayout, 'gridCardWidth'>,
  shape: PosterShape,
): CardSize => rowCardSize(gridCardWidth(MEDIA_ROW_EDGE, MEDIA_ROW_GAP), shape);
