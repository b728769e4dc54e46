import { snowArt } from '#/assets/winterArt';
import { loopPhase, SNOW_PERIOD_TILES, type SnowDepth, snowRowFlip } from './winterLogic';

interface SnowColumn {
  /** Data URI of an image that holds one period of the snow's repeating pattern. */
  address: string;
  /** Distance from the left edge of the snow, which extends beyond the window by `snowMargin`. */
  left: number;
  /** How far below the layer's top the image begins. */
  start: number;
}

/** Extra width on each side of the window, so that swaying never exposes an edge. */
export const snowMargin = ({ sway }: SnowDepth): number => 1.5 * sway;

const GOLDEN_RATIO = 0.618034;
const pictures = new Map<string, string>();

/** Neighbouring columns are mirrored, so there are two images for each depth. */
function columnPicture(depth: SnowDepth, column: number): string {
  const key = `${depth.id} ${column % 2}`;
  let picture = pictures.get(key);
  if (!picture) {
    const flips = Array.from({ length: SNOW_PERIOD_TILES }, (_, row) => snowRowFlip(row, column));
    picture = `data:image/svg+xml,${encodeURIComponent(snowArt(depth.id, depth.tile, flips))}`;
    pictures.set(key, picture);
  }
  return picture;
}

/**
 * The columns of one depth in a layer whose top is `originY` below the window's. Images are aligned to the window's
 * top, so that layers at different heights show parts of one snowfall.
 */
export function snowColumns(depth: SnowDepth, windowWidth: number, originY: number): SnowColumn[] {
  const { tile } = depth;
  const period = SNOW_PERIOD_TILES * tile;
  const count = Math.ceil((windowWidth + 2 * snowMargin(depth)) / tile) + 1;
  return Array.from({ length: count }, (_, column) => {
    const offset = Math.round(((column * GOLDEN_RATIO) % 1) * period);
    return {
      address: columnPicture(depth, column),
      left: column * tile - tile / 2,
      start: loopPhase(offset - originY, period) * period,
    };
  });
}
