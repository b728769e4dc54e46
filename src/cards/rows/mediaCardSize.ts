import { type CardSize, type PosterShape, rowCardSize } from '#/ui/layout/cardShape';
import type { ResponsiveLayout } from '#/ui/layout/useResponsiveLayout';

/** Of the rows of cards, as a style sheet has them: beside the row, and between its cards. */
export const MEDIA_ROW_EDGE = 16;
export const MEDIA_ROW_GAP = 12;

/** On a phone, three posters and the row's paddings fill the screen. */
export const mediaCardSize = (
  { gridCardWidth }: Pick<ResponsiveLayout, 'gridCardWidth'>,
  shape: PosterShape,
): CardSize => rowCardSize(gridCardWidth(MEDIA_ROW_EDGE, MEDIA_ROW_GAP), shape);
