/**
 * Path data of the shapes that avatars consist of, in a box of 128 units. Every shape, lines included, is a filled
 * outline, so that a renderer needs only one fill per path. Commands are absolute, as `transformPath` requires.
 */
const short = (value: number): string => String(Math.round(value * 10) / 10);
/**
 * Rounds to a tenth, so 14.26 becomes 14.3. The spaces between numbers are what `transformPath`
 * relies on to split them again.
 */
const join = (...values: number[]): string => values.map(short).join(' ');

/**
 * Closes the outline itself, so the commands must not include a Z. An M to 1, 2 and an L to 3, 4
 * give `M1 2L3 4Z`.
 */
export const path = (commands: readonly (readonly [command: string, ...numbers: number[]])[]): string =>
  `${commands.map(([command, ...numbers]) => command + join(...numbers)).join('')}Z`;

/**
 * Drawn as two half turns, because SVG leaves out an arc that ends where it starts. `dx` and `dy`
 * lead from the centre to the end of the tilted x radius.
 */
export function oval(cx: number, cy: number, rx: number, ry = rx, tilt = 0): string {
  const dx = rx * Math.cos((tilt * Math.PI) / 180);
  const dy = rx * Math.sin((tilt * Math.PI) / 180);
  // Both halves need the same sweep flag: the first passes below the centre and the second above.
  // With opposite flags the second would retrace the first.
  const half = (sign: number) => `A${join(rx, ry, tilt)} 1 0 ${join(cx + sign * dx, cy + sign * dy)}`;
  return `M${join(cx - dx, cy - dy)}${half(1)}${half(-1)}Z`;
}

interface Point {
  x: number;
  y: number;
}

/** An arc whose middle is `bend` away from the straight line. */
function arcTo(from: Point, to: Point, bend: number, sweep: 0 | 1): string {
  const chord = Math.hypot(to.x - from.x, to.y - from.y);
  // A nearly flat arc would need a huge radius, and a bend of 0 would divide by zero.
  if (Math.abs(bend) < 0.1) return `L${join(to.x, to.y)}`;
  // Radius of the circle through both ends and the bent middle. A chord of 20 with a bend of 5
  // gives 10 + 2.5 = 12.5.
  const radius = (chord * chord) / 8 / Math.abs(bend) + Math.abs(bend) / 2;
  // Beyond a half circle the longer arc is needed, as for the vibing mood's band, which bends by
  // 50 over a chord of 94.
  const isLong = Math.abs(bend) > chord / 2 ? 1 : 0;
  return `A${join(radius, radius)} 0 ${isLong} ${sweep} ${join(to.x, to.y)}`;
}

/**
 * A brush stroke: round ends, thicker in the middle. Drawn from left to right, a positive `bend` curves down like a
 * smile, a negative one up.
 */
export function stroke(x1: number, y1: number, x2: number, y2: number, bend: number, width: number, ends = width) {
  // The two ends must differ, since a chord of 0 makes the divisions below yield NaN.
  const chord = Math.hypot(x2 - x1, y2 - y1);
  const along = { x: (x2 - x1) / chord, y: (y2 - y1) / chord };
  // Angle between the chord and the curve at its ends. A bend of half the chord gives 90 degrees,
  // a half circle.
  const turn = 2 * Math.atan((2 * bend) / chord);
  // The line's normal at either end, on the side of a positive `bend`.
  const normal = (angle: number): Point => ({
    x: -along.y * Math.cos(angle) + along.x * Math.sin(angle),
    y: along.x * Math.cos(angle) + along.y * Math.sin(angle),
  });
  const beside = (x: number, y: number, { x: nx, y: ny }: Point, by: number) => ({ x: x + nx * by, y: y + ny * by });
  const [start, end] = [normal(-turn), normal(turn)];
  const half = ends / 2;
  // The tilted end normals already shift each edge by `half * cos(turn)`. This adds the rest, so
  // that the middle is exactly `width` thick.
  const swell = width / 2 - half * Math.cos(turn);
  const outer = [beside(x1, y1, start, half), beside(x2, y2, end, half)] as const;
  const inner = [beside(x1, y1, start, -half), beside(x2, y2, end, -half)] as const;
  const cap = (to: Point) => `A${join(half, half)} 0 0 0 ${join(to.x, to.y)}`;
  // Runs along the outer edge, around the end, back along the inner edge and around the start.
  // Each edge picks its sweep from its own bend, as the edges of a nearly straight stroke bulge in
  // opposite directions.
  return (
    `M${join(outer[0].x, outer[0].y)}${arcTo(outer[0], outer[1], bend + swell, bend + swell > 0 ? 0 : 1)}${cap(inner[1])}` +
    `${arcTo(inner[1], inner[0], bend - swell, bend - swell > 0 ? 1 : 0)}${cap(outer[0])}Z`
  );
}

/**
 * `corner` may be at most half the shorter side, or the straight edges run backwards.
 */
export function box(x: number, y: number, width: number, height: number, corner: number): string {
  const [right, bottom] = [x + width, y + height];
  const turn = (toX: number, toY: number) => `A${join(corner, corner)} 0 0 1 ${join(toX, toY)}`;
  return (
    `M${join(x + corner, y)}L${join(right - corner, y)}${turn(right, y + corner)}L${join(right, bottom - corner)}` +
    `${turn(right - corner, bottom)}L${join(x + corner, bottom)}${turn(x, bottom - corner)}L${join(x, y + corner)}` +
    `${turn(x + corner, y)}Z`
  );
}

/**
 * The upper lip sags to y + 0.5 in the middle, and the lowest point is at y + `depth`.
 */
export function laugh(cx: number, y: number, halfWidth: number, depth: number): string {
  const side = (sign: number) => cx + sign * halfWidth;
  return (
    `M${join(side(-1) + 2, y - 1.5)}Q${join(cx, y + 2.5, side(1) - 2, y - 1.5)}Q${join(side(1) + 0.8, y - 1.6, side(1), y + 1.6)}` +
    `C${join(side(1) - 2, y + depth * 0.8, cx + halfWidth * 0.5, y + depth, cx, y + depth)}` +
    `C${join(cx - halfWidth * 0.5, y + depth, side(-1) + 2, y + depth * 0.8, side(-1), y + 1.6)}` +
    `Q${join(side(-1) - 0.8, y - 1.6, side(-1) + 2, y - 1.5)}Z`
  );
}

/** The tongue for a `laugh` with the same arguments. */
export function tongue(cx: number, y: number, halfWidth: number, depth: number): string {
  const side = halfWidth * 0.58;
  // Height of the tongue's sides. Its curves reach from 0.5 to about 0.9 of the depth, which
  // leaves a dark edge below it.
  const top = y + depth * 0.74;
  return (
    `M${join(cx - side, top)}C${join(cx - side * 0.5, y + depth * 0.42, cx + side * 0.5, y + depth * 0.42, cx + side, top)}` +
    `C${join(cx + side * 0.5, y + depth * 0.96, cx - side * 0.5, y + depth * 0.96, cx - side, top)}Z`
  );
}

export function heart(cx: number, cy: number, size: number): string {
  const s = size / 2;
  return (
    `M${join(cx, cy + s)}C${join(cx - s * 0.5, cy + s * 0.62, cx - s * 1.15, cy + s * 0.1, cx - s * 1.1, cy - s * 0.38)}` +
    `C${join(cx - s * 1.05, cy - s * 1.05, cx - s * 0.25, cy - s * 1.1, cx, cy - s * 0.42)}` +
    `C${join(cx + s * 0.25, cy - s * 1.1, cx + s * 1.05, cy - s * 1.05, cx + s * 1.1, cy - s * 0.38)}` +
    `C${join(cx + s * 1.15, cy + s * 0.1, cx + s * 0.5, cy + s * 0.62, cx, cy + s)}Z`
  );
}

export function star(cx: number, cy: number, radius: number): string {
  // A step is 36 degrees, counted clockwise from the top, so even steps are points and odd ones
  // notches.
  const at = (step: number, distance: number) => {
    const angle = ((step * 36 - 90) * Math.PI) / 180;
    return join(cx + Math.cos(angle) * distance, cy + Math.sin(angle) * distance);
  };
  // The straight edges stop short of each point and a curve rounds it off, so the tip reaches only
  // about 0.96 of the radius.
  const points = [0, 2, 4, 6, 8].map(
    (step) =>
      `L${at(step - 0.24, radius * 0.86)}Q${at(step, radius * 1.06)} ${at(step + 0.24, radius * 0.86)}L${at(step + 1, radius * 0.56)}`,
  );
  return `M${at(-1, radius * 0.56)}${points.join('')}Z`;
}

export function sparkle(cx: number, cy: number, radius: number): string {
  // Control points this close to the centre pull the sides inwards. A radius of 10 gives tips 10
  // above and below, but 8 to either side.
  const [waist, side] = [radius * 0.16, radius * 0.8];
  return (
    `M${join(cx, cy - radius)}Q${join(cx + waist, cy - waist, cx + side, cy)}Q${join(cx + waist, cy + waist, cx, cy + radius)}` +
    `Q${join(cx - waist, cy + waist, cx - side, cy)}Q${join(cx - waist, cy - waist, cx, cy - radius)}Z`
  );
}

/** A transform: mirrors, rotates and scales a shape about its origin, then moves it. */
export interface Transform {
  x?: number;
  y?: number;
  /** In degrees, clockwise. */
  tilt?: number;
  scale?: number;
  isMirrored?: boolean;
}

export function transformPoint(px: number, py: number, { x = 0, y = 0, tilt = 0, scale = 1, isMirrored }: Transform) {
  const [cos, sin] = [Math.cos((tilt * Math.PI) / 180) * scale, Math.sin((tilt * Math.PI) / 180) * scale];
  // Mirroring comes before the rotation and the move, so x = 128 with `isMirrored` maps 37 to 91.
  const fromX = isMirrored ? -px : px;
  return [x + fromX * cos - py * sin, y + fromX * sin + py * cos] as const;
}

/** Transforms path data. All commands must be absolute. */
export function transformPath(d: string, to: Transform): string {
  // Handles only M, L, C, Q and A, and leaves Z in place. The numbers of another command would be
  // taken for those of the command before it.
  return d.replace(/([MLCQA])([^MLCQAZ]*)/g, (_all, command: string, rest: string) => {
    const values = rest.match(/-?[\d.]+/g)!.map(Number);
    if (command !== 'A') {
      // Reads the values as x and y pairs, converting at each odd index together with the value
      // before it.
      const points = values.flatMap((value, index) => (index % 2 ? transformPoint(values[index - 1]!, value, to) : []));
      return command + join(...points);
    }
    // Only the last two values of an arc are a point, and one arc is read per letter.
    const [rx = 0, ry = 0, turned = 0, isLong = 0, sweep = 0, endX = 0, endY = 0] = values;
    const { tilt = 0, scale = 1, isMirrored } = to;
    const turn = (isMirrored ? -turned : turned) + tilt;
    // A mirror image runs the other way round, so the sweep flag flips as well as the tilt;
    // otherwise arcs would bulge to the wrong side.
    return `A${join(rx * scale, ry * scale, turn, isLong, isMirrored ? 1 - sweep : sweep, ...transformPoint(endX, endY, to))}`;
  });
}
