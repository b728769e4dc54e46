/*
 * Turns a figure description into a silhouette on a transparent canvas. `drawFigure` gets the
 * joint positions from `bonesOf`, fills overlapping limbs, torso, clothes, hair and hat on one
 * sheet, and then blurs and sharpens that sheet so the shapes fuse into one outline. The held
 * object goes on a second sheet with the same transform and is added last, so its thin lines are
 * not blurred away. The drawing helpers share the upward y axis and unit sizes of `Bones`, and
 * depend on the transform that `drawFigure` sets.
 */
import { type Bones, bonesOf, type Figure, type Point } from './figurePoses';

type Context = OffscreenCanvasRenderingContext2D;

const SIDE = 1400;

/**
 * Stamps 91 overlapping discs whose diameter goes from `from` to `to`. With only two points the
 * end doubles as the bend, so the limb arrives halfway through and the remaining discs pile up
 * there: a foot going from 0.038 to 0.028 is 0.033 wide at its tip.
 */
function limb(c: Context, points: Point[], from: number, to: number): void {
  const [a, b, d] = [points[0]!, points[1]!, points[2] ?? points[1]!];
  const count = 90;
  for (let i = 0; i <= count; i++) {
    const t = i / count;
    // Coordinate at `t` along the limb, which bends at its middle point.
    const at = (axis: 0 | 1) => {
      const first = a[axis] + (b[axis] - a[axis]) * Math.min(1, t * 2);
      const second = b[axis] + (d[axis] - b[axis]) * Math.max(0, t * 2 - 1);
      return t < 0.5 ? first : second;
    };
    c.beginPath();
    // The widths are diameters, hence the halving. An end angle of 7 exceeds a full turn (about
    // 6.28), so the arc is a whole circle; the ellipses below use the same shortcut.
    c.arc(at(0), at(1), (from + (to - from) * t) / 2, 0, 7);
    c.fill();
  }
}

function polygon(c: Context, points: Point[]): void {
  c.beginPath();
  // On an empty path the first `lineTo` acts as a `moveTo`, so the first point needs no special
  // case.
  for (const [x, y] of points) c.lineTo(x, y);
  c.closePath();
  c.fill();
}

/**
 * The legs are drawn before the transform is changed, so they stay on the ground while everything
 * above the hip shifts or leans. Clothes and hair are drawn before `restore`, because they must
 * move with the torso.
 */
function drawBody(c: Context, figure: Figure, bones: Bones): void {
  const { head, crown, shoulder, wide, hip, legs, arms, lean } = bones;
  const pose = figure.pose ?? 'stand';
  for (const leg of legs) {
    limb(c, leg, 0.088, 0.038);
    const [x, y] = leg[2]!;
    // The foot. Standing feet turn outwards, away from the centre, while in the other poses both
    // point towards positive x, the direction in which the body leans.
    limb(
      c,
      [
        [x, y - 0.004],
        [x + (pose === 'stand' ? Math.sign(x) * 0.014 : 0.04), y - 0.008],
      ],
      0.038,
      0.028,
    );
  }
  c.save();
  // Brings the hip down to 0.1, where the sitting legs begin. For an adult that is a shift of
  // -0.4.
  if (pose === 'sit') c.translate(0, 0.1 - hip);
  // A shear that moves each point sideways by `lean * (y - hip)`. The hip stays fixed, so the
  // torso remains attached to the legs; a running adult's shoulder, 0.343 above the hip, moves by
  // about 0.055.
  c.transform(1, 0, lean, 1, -lean * hip, 0);
  c.beginPath();
  c.moveTo(-0.03, shoulder + 0.055);
  c.quadraticCurveTo(-0.04, shoulder + 0.02, -wide * 0.85, shoulder + 0.012);
  c.quadraticCurveTo(-wide - 0.03, shoulder, -wide - 0.02, shoulder - 0.06);
  c.quadraticCurveTo(-wide * 0.9, hip + 0.15, -wide * 0.74, hip + 0.09);
  c.quadraticCurveTo(-wide * 0.92, hip, -wide * 0.8, hip - 0.05);
  c.lineTo(wide * 0.8, hip - 0.05);
  c.quadraticCurveTo(wide * 0.92, hip, wide * 0.74, hip + 0.09);
  c.quadraticCurveTo(wide * 0.9, hip + 0.15, wide + 0.02, shoulder - 0.06);
  c.quadraticCurveTo(wide + 0.03, shoulder, wide * 0.85, shoulder + 0.012);
  c.quadraticCurveTo(0.04, shoulder + 0.02, 0.03, shoulder + 0.055);
  c.fill();
  limb(
    c,
    [
      [0, shoulder],
      [0, crown],
    ],
    0.055,
    0.05,
  );
  c.beginPath();
  c.ellipse(0, crown, head * 0.78, head, 0, 0, 7);
  c.fill();
  for (const arm of arms) limb(c, arm, 0.056, 0.031);
  drawClothes(c, figure, bones);
  drawHair(c, figure, bones);
  c.restore();
}

function drawClothes(c: Context, figure: Figure, { shoulder, wide, hip }: Bones): void {
  if (!figure.coat) return;
  // `hem` is the height of the lower edge, `flare` its half width and `wind` a sideways push. The
  // short coat and the skirt measure the hem from the hip, so they follow a child's shorter legs;
  // the others use a fixed height. The push acts fully on the left corner and at 0.35 on the
  // right: a long coat ends at -0.15 and about 0.089, so it trails to the left.
  const cut = {
    long: { hem: 0.15, flare: 0.105, wind: -0.045 },
    short: { hem: hip - 0.07, flare: 0.098, wind: -0.008 },
    cape: { hem: 0.1, flare: 0.15, wind: -0.13 },
    dress: { hem: 0.2, flare: 0.14, wind: -0.05 },
    skirt: { hem: hip - 0.16, flare: 0.13, wind: -0.015 },
  }[figure.coat];
  // A cape hangs wider than the shoulders, so it gets no waist.
  const waist = figure.coat === 'cape' ? wide * 1.15 : wide * 0.82;
  c.beginPath();
  c.moveTo(-wide - 0.012, shoulder - 0.02);
  c.quadraticCurveTo(0, shoulder + 0.045, wide + 0.012, shoulder - 0.02);
  c.quadraticCurveTo(waist * 1.1, hip + 0.16, waist, hip + 0.08);
  c.bezierCurveTo(
    waist * 1.25,
    hip - 0.05,
    cut.flare * 0.75,
    cut.hem + 0.14,
    cut.flare + cut.wind * 0.35,
    cut.hem + 0.012,
  );
  c.bezierCurveTo(cut.flare * 0.4, cut.hem - 0.02, cut.wind, cut.hem + 0.025, -cut.flare + cut.wind, cut.hem - 0.005);
  c.bezierCurveTo(-cut.flare * 0.9 + cut.wind * 0.3, cut.hem + 0.14, -waist * 1.25, hip - 0.05, -waist, hip + 0.08);
  c.quadraticCurveTo(-waist * 1.1, hip + 0.16, -wide - 0.012, shoulder - 0.02);
  c.fill();
}

/**
 * Hair and hat are tested separately, so a figure can have both. They overlap the head in the same
 * colour, and only the combined outline shows. Sizes are multiples of `head`, so they grow with a
 * child's larger head.
 */
function drawHair(c: Context, figure: Figure, { head, crown, shoulder, wide }: Bones): void {
  const round = (x: number, y: number, rx: number, ry: number, turn = 0) => {
    c.beginPath();
    c.ellipse(x, y, rx, ry, turn, 0, 7);
    c.fill();
  };
  if (figure.hair === 'long') {
    round(0, crown + head * 0.1, head * 0.98, head * 1.02);
    c.beginPath();
    c.moveTo(head * 0.9, crown);
    c.quadraticCurveTo(head * 0.9, shoulder - 0.02, head * 0.3, shoulder - 0.06);
    c.quadraticCurveTo(-head * 1.4, shoulder - 0.05, -head * 2.6, shoulder - 0.02);
    c.quadraticCurveTo(-head * 1.2, crown - head * 0.6, -head * 0.95, crown + head * 0.2);
    c.fill();
  }
  if (figure.hair === 'bun') {
    round(0, crown + head * 0.12, head * 0.9, head * 0.95);
    round(-head * 0.1, crown + head * 1.15, head * 0.42, head * 0.38);
  }
  if (figure.hair === 'tail') {
    round(0, crown + head * 0.12, head * 0.9, head * 0.95);
    limb(
      c,
      [
        [-head * 0.3, crown + head * 0.35],
        [-head * 1.7, crown - head * 0.1],
        [-head * 2.3, crown - head * 1.5],
      ],
      0.05,
      0.012,
    );
  }
  if (figure.hair === 'short') round(0, crown + head * 0.15, head * 0.93, head * 0.95);
  if (figure.hat === 'helmet') round(0, crown, head * 1.4, head * 1.35);
  if (figure.hat === 'hood') {
    c.beginPath();
    c.moveTo(-wide, shoulder);
    c.bezierCurveTo(-head * 1.3, crown - head * 0.4, -head * 1.3, crown + head * 1.1, 0, crown + head * 1.22);
    c.bezierCurveTo(head * 1.3, crown + head * 1.1, head * 1.3, crown - head * 0.4, wide, shoulder);
    c.fill();
  }
  if (figure.hat === 'cap') {
    round(0, crown + head * 0.42, head * 0.98, head * 0.66);
    round(head * 0.7, crown + head * 0.22, head * 0.75, head * 0.13, -0.1);
  }
  if (figure.hat === 'brim' || figure.hat === 'western') {
    const brim = figure.hat === 'western' ? 2 : 1.6;
    round(0, crown + head * 0.28, head * brim, head * 0.2, 0.06);
    polygon(c, [
      [-head * 0.82, crown + head * 0.25],
      [-head * 0.68, crown + head * 1.12],
      [-head * 0.2, crown + head * 1.22],
      [0, crown + head * 1.1],
      [head * 0.25, crown + head * 1.22],
      [head * 0.68, crown + head * 1.1],
      [head * 0.82, crown + head * 0.25],
    ]);
  }
  if (figure.hat === 'top') {
    round(0, crown + head * 0.36, head * 1.4, head * 0.17);
    polygon(c, [
      [-head * 0.74, crown + head * 0.3],
      [-head * 0.84, crown + head * 1.85],
      [head * 0.84, crown + head * 1.85],
      [head * 0.74, crown + head * 0.3],
    ]);
  }
}

function line(c: Context, [from, to]: [Point, Point], width: number): void {
  c.beginPath();
  c.moveTo(...from);
  c.lineTo(...to);
  c.lineWidth = width;
  c.lineCap = 'round';
  c.stroke();
}

/** Draws the held object. Called after the body is blurred, so that the object stays sharp. */
function drawHeld(c: Context, { holds }: Figure, { arms }: Bones): void {
  // The end of the second arm. The objects below are placed relative to this point, though the
  // staff, pole, oar, umbrella and balloon also use fixed heights.
  const [x, y] = arms[1][2]!;
  if (holds === 'staff' || holds === 'pole')
    line(
      c,
      [
        [x + 0.012, 0.02],
        [x, 0.99],
      ],
      0.013,
    );
  if (holds === 'oar') {
    line(
      c,
      [
        [x - 0.2, 0.12],
        [x + 0.09, 0.96],
      ],
      0.014,
    );
    line(
      c,
      [
        [x - 0.235, 0.02],
        [x - 0.2, 0.12],
      ],
      0.032,
    );
  }
  if (holds === 'lantern') {
    line(
      c,
      [
        [x, y],
        [x, y - 0.05],
      ],
      0.007,
    );
    polygon(c, [
      [x - 0.018, y - 0.045],
      [x + 0.018, y - 0.045],
      [x + 0.028, y - 0.11],
      [x - 0.028, y - 0.11],
    ]);
  }
  if (holds === 'umbrella') {
    // Above the figure's own height of about 1, which is why `drawFigure` picks its smallest scale
    // here: 1.15 * 0.84 is 0.966, still within the canvas.
    const top = 1.15;
    line(
      c,
      [
        [x, y - 0.06],
        [x - 0.04, top],
      ],
      0.01,
    );
    c.beginPath();
    c.moveTo(x - 0.34, top - 0.13);
    c.bezierCurveTo(x - 0.28, top + 0.015, x + 0.18, top + 0.02, x + 0.24, top - 0.12);
    // Four scallops form the lower edge from right to left, each 0.145 wide. The last one ends at
    // `x - 0.34`, back under the starting point, so the fill closes without a visible step.
    for (let i = 0; i < 4; i++)
      c.quadraticCurveTo(x + 0.165 - i * 0.145, top - 0.08, x + 0.095 - i * 0.145, top - 0.125);
    c.fill();
  }
  if (holds === 'balloon') {
    line(
      c,
      [
        [x, y],
        [x + 0.06, 1],
      ],
      0.004,
    );
    c.beginPath();
    c.ellipse(x + 0.065, 1.07, 0.062, 0.075, 0, 0, 7);
    c.fill();
  }
  if (holds === 'sword') {
    line(
      c,
      [
        [x - 0.01, y + 0.03],
        [x + 0.1, y - 0.4],
      ],
      0.015,
    );
    line(
      c,
      [
        [x - 0.035, y - 0.03],
        [x + 0.05, y - 0.01],
      ],
      0.012,
    );
  }
  if (holds === 'rifle')
    line(
      c,
      [
        [x - 0.05, y - 0.12],
        [x + 0.05, y + 0.42],
      ],
      0.018,
    );
  if (holds === 'case') {
    polygon(c, [
      [x - 0.065, y - 0.03],
      [x + 0.075, y - 0.03],
      [x + 0.075, y - 0.135],
      [x - 0.065, y - 0.135],
    ]);
  }
}

/** Draws a figure on a square canvas, with its feet at the bottom centre. */
export function drawFigure(figure: Figure): OffscreenCanvas {
  const bones = bonesOf(figure);
  // Hats, and objects above the head, need space on the same canvas.
  const scale = SIDE * (figure.holds === 'umbrella' || figure.holds === 'balloon' ? 0.84 : figure.hat ? 0.92 : 0.985);
  // Makes a sheet with the origin at the bottom centre and y pointing up. Body and object must
  // share this transform to line up.
  const sheet = () => {
    const canvas = new OffscreenCanvas(SIDE, SIDE);
    const context = canvas.getContext('2d', { willReadFrequently: true })!;
    context.setTransform(scale, 0, 0, -scale, SIDE / 2, SIDE);
    return { canvas, context };
  };
  const body = sheet();
  drawBody(body.context, figure, bones);
  // Blurring the body and sharpening its edges again makes its parts merge smoothly.
  const soft = new OffscreenCanvas(SIDE, SIDE);
  const context = soft.getContext('2d', { willReadFrequently: true })!;
  context.filter = 'blur(11px)';
  context.drawImage(body.canvas, 0, 0);
  const pixels = context.getImageData(0, 0, SIDE, SIDE);
  // Steps through the alpha bytes only. The steep line around 128 turns the wide blur into a
  // narrow edge: alpha 113 or less becomes 0 and 143 or more becomes 255, as the clamped array
  // cuts off values outside the byte range.
  for (let at = 3; at < pixels.data.length; at += 4) pixels.data[at] = (pixels.data[at]! - 128) * 9 + 128;
  context.putImageData(pixels, 0, 0);
  const held = sheet();
  drawHeld(held.context, figure, bones);
  // The blur filter is still set and would also apply to this `drawImage`.
  context.filter = 'none';
  context.drawImage(held.canvas, 0, 0);
  return soft;
}
