import { type CardSize, type PosterShape, rowCardSize } from '#/ui/layout/cardShape';
import type { ResponsiveLayout } from '#/ui/layout/useResponsiveLayout';

/** Padding beside a row and gap between its cards, before scaling for tablets. */
export const MEDIA_ROW_EDGE = 16;
export const MEDIA_ROW_GAP = 12;

/** Size of a card in a row. Posters are as wide as in a grid, where three fill the width of a phone. */
export const mediaCardSize = (
  { gridCardWidth }: Pick<ResponsiveLayout, 'gridCardWidth'>,
  shape: PosterShape,
): CardSize => rowCardSize(gridCardWidth(MEDIA_ROW_EDGE, MEDIA_ROW_GAP), shape);
