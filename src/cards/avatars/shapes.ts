/**
 * Shapes of which faces are made, as path data in the avatars' box of 128 units. Everything is an outline to be filled,
 * lines included, so that one colour or gradient a path is all a renderer has to know.
 */
const short = (value: number): string => String(Math.round(value * 10) / 10);
const join = (...values: number[]): string => values.map(short).join(' ');

export function oval(cx: number, cy: number, rx: number, ry = rx, tilt = 0): string {
  const dx = rx * Math.cos((tilt * Math.PI) / 180);
  const dy = rx * Math.sin((tilt * Math.PI) / 180);
  const half = (sign: number) => `a${join(rx, ry, tilt)} 1 0 ${join(sign * 2 * dx, sign * 2 * dy)}`;
  return `M${join(cx - dx, cy - dy)}${half(1)}${half(-1)}z`;
}

interface Point {
  x: number;
  y: number;
}

/** An arc to a point that is `bend` away from the straight line at its middle. */
function arcTo(from: Point, to: Point, bend: number, sweep: 0 | 1): string {
  const chord = Math.hypot(to.x - from.x, to.y - from.y);
  if (Math.abs(bend) < 0.1) return `L${join(to.x, to.y)}`;
  const radius = (chord * chord) / 4 / (2 * Math.abs(bend)) + Math.abs(bend) / 2;
  const isLong = Math.abs(bend) > chord / 2 ? 1 : 0;
  return `A${join(radius, radius)} 0 ${isLong} ${sweep} ${join(to.x, to.y)}`;
}

/**
 * A drawn line with round ends, thicker in the middle like one of a brush. Going from left to right, a positive bend
 * hangs down as a smile does, and a negative one arches up.
 */
export function stroke(x1: number, y1: number, x2: number, y2: number, bend: number, width: number, ends = width) {
  const chord = Math.hypot(x2 - x1, y2 - y1);
  const along = { x: (x2 - x1) / chord, y: (y2 - y1) / chord };
  const turn = 2 * Math.atan((2 * bend) / chord);
  // The normal of the line at either end, seen on the side to which a positive bend goes.
  const normal = (angle: number): Point => ({
    x: -along.y * Math.cos(angle) + along.x * Math.sin(angle),
    y: along.x * Math.cos(angle) + along.y * Math.sin(angle),
  });
  const beside = (x: number, y: number, { x: nx, y: ny }: Point, by: number) => ({ x: x + nx * by, y: y + ny * by });
  const [start, end] = [normal(-turn), normal(turn)];
  const half = ends / 2;
  const swell = width / 2 - half * Math.cos(turn);
  const outer = [beside(x1, y1, start, half), beside(x2, y2, end, half)] as const;
  const inner = [beside(x1, y1, start, -half), beside(x2, y2, end, -half)] as const;
  const cap = (to: Point) => `A${join(half, half)} 0 0 0 ${join(to.x, to.y)}`;
  return (
    `M${join(outer[0].x, outer[0].y)}${arcTo(outer[0], outer[1], bend + swell, bend + swell > 0 ? 0 : 1)}${cap(inner[1])}` +
    `${arcTo(inner[1], inner[0], bend - swell, bend - swell > 0 ? 1 : 0)}${cap(outer[0])}z`
  );
}

/** An open, laughing mouth: nearly straight above, round below. */
export function laugh(cx: number, y: number, halfWidth: number, depth: number): string {
  return (
    `M${join(cx - halfWidth + 2, y - 1.5)}Q${join(cx, y + 2.5, cx + halfWidth - 2, y - 1.5)}` +
    `Q${join(cx + halfWidth + 0.8, y - 1.6, cx + halfWidth, y + 1.6)}` +
    `C${join(cx + halfWidth - 2, y + depth * 0.8, cx + halfWidth * 0.5, y + depth, cx, y + depth)}` +
    `C${join(cx - halfWidth * 0.5, y + depth, cx - halfWidth + 2, y + depth * 0.8, cx - halfWidth, y + 1.6)}` +
    `Q${join(cx - halfWidth - 0.8, y - 1.6, cx - halfWidth + 2, y - 1.5)}z`
  );
}

/** The tongue that lies in a mouth of the same measures. */
export function tongue(cx: number, y: number, halfWidth: number, depth: number): string {
  const side = halfWidth * 0.56;
  const top = y + depth * 0.76;
  return (
    `M${join(cx - side, top)}C${join(cx - side * 0.5, y + depth * 0.46, cx + side * 0.5, y + depth * 0.46, cx + side, top)}` +
    `C${join(cx + side * 0.5, y + depth * 0.94, cx - side * 0.5, y + depth * 0.94, cx - side, top)}z`
  );
}

export function heart(cx: number, cy: number, size: number): string {
  const s = size / 2;
  return (
    `M${join(cx, cy + s)}C${join(cx - s * 0.5, cy + s * 0.62, cx - s * 1.15, cy + s * 0.1, cx - s * 1.1, cy - s * 0.38)}` +
    `C${join(cx - s * 1.05, cy - s * 1.05, cx - s * 0.25, cy - s * 1.1, cx, cy - s * 0.42)}` +
    `C${join(cx + s * 0.25, cy - s * 1.1, cx + s * 1.05, cy - s * 1.05, cx + s * 1.1, cy - s * 0.38)}` +
    `C${join(cx + s * 1.15, cy + s * 0.1, cx + s * 0.5, cy + s * 0.62, cx, cy + s)}z`
  );
}

/** A star of five rounded points. */
export function star(cx: number, cy: number, radius: number): string {
  const at = (step: number, distance: number) => {
    const angle = ((step * 36 - 90) * Math.PI) / 180;
    return join(cx + Math.cos(angle) * distance, cy + Math.sin(angle) * distance);
  };
  const points = [0, 2, 4, 6, 8].map(
    (step) =>
      `L${at(step - 0.24, radius * 0.86)}Q${at(step, radius * 1.06)} ${at(step + 0.24, radius * 0.86)}L${at(step + 1, radius * 0.56)}`,
  );
  return `M${at(-1, radius * 0.56)}${points.join('')}z`;
}

/** A gleam with four thin points. */
export function sparkle(cx: number, cy: number, radius: number): string {
  const waist = radius * 0.16;
  return (
    `M${join(cx, cy - radius)}Q${join(cx + waist, cy - waist, cx + radius * 0.8, cy)}` +
    `Q${join(cx + waist, cy + waist, cx, cy + radius)}Q${join(cx - waist, cy + waist, cx - radius * 0.8, cy)}` +
    `Q${join(cx - waist, cy - waist, cx, cy - radius)}z`
  );
}
