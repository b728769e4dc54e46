/** The shape of a card's picture. */
export type PosterShape = 'poster' | 'square' | 'landscape';

const ASPECT_RATIO: Record<PosterShape, number> = { poster: 2 / 3, square: 1, landscape: 16 / 9 };

/** Width over height. */
export function shapeAspectRatio(shape: PosterShape): number {
  return ASPECT_RATIO[shape];
}
