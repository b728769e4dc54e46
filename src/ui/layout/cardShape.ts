import { isPositive } from '#/core/values/numbers';

/** The shape of a card's picture. */
export type PosterShape = 'poster' | 'square' | 'landscape';

/** What an add-on says about a title's pictures. */
interface ShapedTitle {
  posterShape?: unknown;
  poster?: string | null | undefined;
  background?: string | null | undefined;
}

const ASPECT_RATIO: Record<PosterShape, number> = { poster: 2 / 3, square: 1, landscape: 16 / 9 };

/** How far a picture's proportions may be from its card's, as a factor, for its edges to be cut. */
const MOST_CROP = 1.2;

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

/** All cards of a row have one shape: that of more than half of the titles that declare one. */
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

/** A wide card shows a wide picture wherever the title has one. */
export function cardArtFor(item: ShapedTitle, rowShape: PosterShape): ShapedArt {
  const shape = declaredShape(item) ?? 'poster';
  const url = item.poster || undefined;
  if (rowShape === 'landscape' && !(shape === 'landscape' && url) && item.background) {
    return { url: item.background, shape: 'landscape' };
  }
  return { url, shape };
}

/** "cover" fills the card and cuts what stands out, "contain" shows the whole picture. */
export type CardFit = 'cover' | 'contain';

export const cardFit = (pictureShape: PosterShape, rowShape: PosterShape): CardFit =>
  pictureShape === rowShape ? 'cover' : 'contain';

export function fitForImage(rowShape: PosterShape, width: unknown, height: unknown, fallback: CardFit): CardFit {
  if (!isPositive(width) || !isPositive(height)) return fallback;
  const factor = width / height / ASPECT_RATIO[rowShape];
  return Math.max(factor, 1 / factor) <= MOST_CROP ? 'cover' : 'contain';
}

/** Posters of films and series are made as posters. Whatever else add-ons send is known only once it has loaded. */
export const usesImageFit = (type: string | undefined, rowShape: PosterShape): boolean =>
  rowShape !== 'poster' || (type !== 'movie' && type !== 'series');

export interface CardSize {
  width: number;
  height: number;
}

/** A card in a row, from the width of a poster in a grid. */
export function rowCardSize(posterWidth: number, shape: PosterShape): CardSize {
  const factor = shape === 'landscape' ? 1.5 : shape === 'square' ? 1.2 : undefined;
  const width = factor ? Math.round(factor * posterWidth) : posterWidth;
  return { width, height: posterHeightFor(width, shape) };
}

export function gridColumnsFor(shape: PosterShape, posterColumns: number): number {
  if (shape === 'poster') return posterColumns;
  return Math.max(1, Math.floor(posterColumns / (shape === 'landscape' ? 1.5 : 1.2)));
}
