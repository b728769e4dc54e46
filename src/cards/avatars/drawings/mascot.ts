import type { Message } from '#/i18n/messages';
import { type DrawnPart, ink, pair, white } from './paint';
import { heart, laugh, oval, path, stroke, tongue } from './shapes';

export interface Drawing {
  mood: string;
  label: Message;
  /** Id of the default colour. */
  color?: string;
  /** Drawn behind the body. */
  back?: readonly DrawnPart[];
  /** Outline of the body. Defaults to `BODY`. */
  body?: string;
  shine?: readonly DrawnPart[];
  /** The face, and anything drawn over it. */
  parts: readonly DrawnPart[];
}

interface DropOutline {
  tip?: readonly [x: number, y: number];
  left?: number;
  right?: number;
  /** The y coordinate of the widest point. */
  belly?: number;
  ground?: number;
}

/** The outline of a drop, the mascot's body. */
export function drop({
  tip = [90, 10],
  left = 17.5,
  right = 110.5,
  belly = 75,
  ground = 114,
}: DropOutline = {}): string {
  const [x, y] = tip;
  const middle = (left + right) / 2;
  const room = (right - left) / 93;
  // `flank` and `slope` scale the curves on the right and left of the tip by the distance that they span.
  const flank = (right - x) / 20.5;
  const [neckX, neckY] = [x + 8.6 * flank, y + 32 - 3 * flank];
  const [shoulderX, shoulderY] = [left + 33 * room, belly - 39.5];
  const slope = (x - 6 - shoulderX) / 33.5;
  const depth = (ground - belly) * 0.64;
  const points = [
    ['M', x - 6, y + 1.8],
    ['C', x - 1.4, y - 1.8, x + 5.6, y + 1.2, x + 4.4, y + 7],
    ['C', x + 3, y + 13.5, neckX - 5.2 * flank ** 2, neckY - 10, neckX, neckY],
    ['C', neckX + 6.2 * flank, neckY + 12 / flank, right, belly - 14, right, belly],
    ['C', right, belly + depth, middle + 26.5 * room, ground, middle, ground],
    ['C', middle - 26.5 * room, ground, left, belly + depth, left, belly],
    ['C', left, belly - 22.5, left + 15.5 * room, belly - 32, shoulderX, shoulderY],
    ['C', shoulderX + 15 * slope, shoulderY - 6.6 * slope, x - 6 - 9 * slope, y + 1.8 + 7.2 * slope, x - 6, y + 1.8],
  ] as const;
  return path(points);
}

export const BODY = drop();
/** A body without the drop's tip, for hats and antennae. `top` is its highest y coordinate. */
export const roundHead = (top: number): string =>
  `M64 114C37.5 114 17.5 99.5 17.5 76C17.5 ${top + 18} 38 ${top} 64 ${top}C90 ${top} 110.5 ${top + 18} 110.5 76C110.5 99.5 90.5 114 64 114Z`;

export const SHINE = [white(oval(38.5, 52.6, 11, 5.6, -40), 0.55), white(oval(52.6, 41, 2.9, 2.3, -30), 0.75)];

export const cheeks = (y = 86, apart = 30.5): DrawnPart[] =>
  pair({ d: oval(64 - apart, y, 7.4, 4.8), fill: '#FF6F92', opacity: 0.55 });

/** Both eyes have their highlight on the left. */
export const eye = (x: number, y = 71, rx = 7.4, ry = 9): DrawnPart[] => [
  ink(oval(x, y, rx, ry)),
  white(oval(x - rx * 0.28, y - ry * 0.38, rx * 0.39)),
  white(oval(x + rx * 0.3, y + ry * 0.42, rx * 0.2), 0.8),
];

export const LEFT_EYE_X = 46.5;
export const RIGHT_EYE_X = 81.5;
export const openEyes = (y = 71) => [...eye(LEFT_EYE_X, y), ...eye(RIGHT_EYE_X, y)];
/** An eye closed in laughter. */
export const archedEye = (x: number, y = 73) => ink(stroke(x - 7.6, y, x + 7.6, y, -8, 5.2, 4));
/** An eye closed in rest. */
export const loweredEye = (x: number, y = 70) => ink(stroke(x - 7.6, y, x + 7.6, y, 5.4, 5, 3.8));

export const smile = (halfWidth = 8.6, bend = 6.8, y = 83.5) =>
  ink(stroke(64 - halfWidth, y, 64 + halfWidth, y, bend, 4.6, 3.6));

export const laughingMouth = (y = 82, halfWidth = 12.5, depth = 16.5): DrawnPart[] => [
  ink(laugh(64, y, halfWidth, depth)),
  { d: tongue(64, y, halfWidth, depth), fill: '#FF8FA8' },
];

export const heartEye = (x: number, y = 71): DrawnPart[] => [
  { d: heart(x, y, 19), fill: '#FF4F7A' },
  white(oval(x - 4.6, y - 4.4, 2.9, 2, -34), 0.8),
];
