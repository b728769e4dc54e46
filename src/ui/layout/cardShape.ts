import { isPositive } from '#/core/values/numbers';

export type PosterShape = 'poster' | 'square' | 'landscape';

interface ShapedTitle {
  posterShape?: unknown;
  poster?: string | null;
  background?: string | null;
}

const ASPECT_RATIO: Record<PosterShape, number> = { poster: 2 / 3, square: 1, landscape: 16 / 9 };

/** Images are cropped to fill their card if the aspect ratios differ by at most this factor. */
const MAX_CROP = 1.2;

/** Width over height. */
export function shapeAspectRatio(shape: PosterShape): number {
  return ASPECT_RATIO[shape];
}

export function posterHeightFor(width: number, shape: PosterShape): number {
  const ratio = shape === 'landscape' ? 0.5625 : shape === 'square' ? 1 : 1.5;
  return Math.round(width * ratio);
}

function declaredShape(item: ShapedTitle): PosterShape | undefined {
  const word = typeof item.posterShape === 'string' ? item.posterShape.trim().toLowerCase() : '';
  return Object.hasOwn(ASPECT_RATIO, word) ? (word as PosterShape) : undefined;
}

/** The shape of all cards in a row: the one that more than half of the titles with a declared shape have. */
export function rowCardShape(items: readonly (ShapedTitle | null | undefined)[] | null | undefined): PosterShape {
  const declared = (items ?? []).map((item) => item && declaredShape(item)).filter((shape) => !!shape);
  const isMajority = (shape: PosterShape) => declared.filter((one) => one === shape).length * 2 > declared.length;
  if (isMajority('landscape')) return 'landscape';
  return isMajority('square') ? 'square' : 'poster';
}

interface ShapedArt {
  url: string | undefined;
  shape: PosterShape;
}

/** A landscape card shows a landscape image if the title has one. */
export function cardArtFor(item: ShapedTitle, rowShape: PosterShape): ShapedArt {
  const shape = declaredShape(item) ?? 'poster';
  const url = item.poster || undefined;
  if (rowShape === 'landscape' && !(shape === 'landscape' && url) && item.background) {
    return { url: item.background, shape: 'landscape' };
  }
  return { url, shape };
}

/** "cover" fills the card and crops the image, "contain" shows all of it. */
export type CardFit = 'cover' | 'contain';

export const cardFit = (pictureShape: PosterShape, rowShape: PosterShape): CardFit =>
  pictureShape === rowShape ? 'cover' : 'contain';

export function fitForImage(rowShape: PosterShape, width: unknown, height: unknown, fallback: CardFit): CardFit {
  if (!isPositive(width) || !isPositive(height)) return fallback;
  const factor = width / height / ASPECT_RATIO[rowShape];
  return Math.max(factor, 1 / factor) <= MAX_CROP ? 'cover' : 'contain';
}

/**
 * Whether the fit depends on the loaded image. Only posters of films and series reliably have a poster's aspect ratio.
 */
export const usesImageFit = (type: string | undefined, rowShape: PosterShape): boolean =>
  rowShape !== 'poster' || (type !== 'movie' && type !== 'series');

export interface CardSize {
  width: number;
  height: number;
}

/** Size of a card in a row, from the width of a poster in a grid. */
export function rowCardSize(posterWidth: number, shape: PosterShape): CardSize {
  const factor = shape === 'landscape' ? 1.5 : shape === 'square' ? 1.2 : undefined;
  const width = factor ? Math.round(factor * posterWidth) : posterWidth;
  return { width, height: posterHeightFor(width, shape) };
}

export function gridColumnsFor(shape: PosterShape, posterColumns: number): number {
  if (shape === 'poster') return posterColumns;
  return Math.max(1, Math.floor(posterColumns / (shape === 'landscape' ? 1.5 : 1.2)));
}
