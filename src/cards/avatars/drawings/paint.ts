import { type Transform, transformPath, transformPoint } from './shapes';

/** #RRGGBB, or #RRGGBBAA with an alpha. */
export type HexColor = string;
type GradientStop = readonly [offset: number, color: HexColor];

/** A colour, or a linear or radial gradient in the avatar's box of 128 units. */
export type Fill =
  | HexColor
  | { t: 'l'; x1: number; y1: number; x2: number; y2: number; stops: readonly GradientStop[] }
  | { t: 'r'; cx: number; cy: number; r: number; stops: readonly GradientStop[] };

export interface DrawnPart {
  d: string;
  fill: Fill;
  opacity?: number;
}

export const INK = '#071019';
const WHITE = '#FFFFFF';

export const ink = (d: string): DrawnPart => ({ d, fill: INK });
export const white = (d: string, opacity = 1): DrawnPart => ({ d, fill: WHITE, opacity });

/** A linear gradient through evenly spaced colours. */
export function linearGradient(x1: number, y1: number, x2: number, y2: number, ...colors: HexColor[]): Fill {
  return { t: 'l', x1, y1, x2, y2, stops: colors.map((color, index) => [index / (colors.length - 1), color]) };
}

function transformFill(fill: Fill, to: Transform): Fill {
  if (typeof fill === 'string') return fill;
  if (fill.t === 'l') {
    const [x1, y1] = transformPoint(fill.x1, fill.y1, to);
    const [x2, y2] = transformPoint(fill.x2, fill.y2, to);
    return { ...fill, x1, y1, x2, y2 };
  }
  const [cx, cy] = transformPoint(fill.cx, fill.cy, to);
  return { ...fill, cx, cy, r: fill.r * (to.scale ?? 1) };
}

/** Moves parts together with their gradients. */
export const transformParts = (parts: readonly DrawnPart[], to: Transform): DrawnPart[] =>
  parts.map((part) => ({ ...part, d: transformPath(part.d, to), fill: transformFill(part.fill, to) }));

/** Adds a mirrored copy of the parts on the other side. */
export const pair = (...parts: DrawnPart[]): DrawnPart[] => [
  ...parts,
  ...transformParts(parts, { x: 128, isMirrored: true }),
];
