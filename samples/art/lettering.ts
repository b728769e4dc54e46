/*
 * Sets titles and small print in canvas text for posters, logos and closing credits. `measure`
 * picks a font size for each line from its inked bounds, and both `titleHeight` and `drawTitle`
 * build on it, so a poster can reserve the exact height before it paints. `drawPoster` layers the
 * picture, shading, title and small print in that order, while `drawLogo` paints the same title on
 * an oversized sheet and crops it. Font, spacing, alignment and shadow are state on the shared
 * context, so helpers set what they need and later calls inherit the rest.
 */
import { type Box, inkBox } from './sceneRenderer';

export interface Lettering {
  font: string;
  weight?: number;
  /** Lines are separated by "|". Those that begin with "~" are small. */
  lines: string;
  fill: readonly [top: string, bottom: string];
  /** Replaces `fill` in the logo, which is shown on dark pictures. */
  light?: readonly [string, string];
  /** Gives all lines the same font size instead of the same width. */
  isEven?: boolean;
  isItalic?: boolean;
  /**
   * Letter spacing as a fraction of the font size, so it grows with the text.
   */
  tracking?: number;
  glow?: string;
  outline?: string;
  /** Colour of a hard drop shadow. */
  drop?: string;
  /**
   * Space between lines as a fraction of the title's width, 0.045 by default. A negative value
   * pulls the lines into each other.
   */
  lineGap?: number;
  place?: 'top' | 'bottom' | 'middle';
  /** The title's width, as a fraction of the poster's width. */
  width?: number;
  /** How far the picture moves down (up if negative) for the title, as a fraction of the poster's width. */
  shift?: number;
  /** Colour of the gradient behind the title, or "none". */
  shade?: string;
  /**
   * Rotation in radians. A negative value lifts the right end.
   */
  tilt?: number;
  /** The title's horizontal centre, from 0 at the left edge to 1. */
  middle?: number;
  /** Colour of the small print, if white would be hard to read. */
  ink?: string;
}

type Context = OffscreenCanvasRenderingContext2D;

interface Line {
  text: string;
  isSmall: boolean;
  size: number;
  width: number;
  ascent: number;
  descent: number;
}

function fontOf(style: Lettering, size: number): string {
  return `${style.isItalic ? 'italic ' : ''}${style.weight ?? 400} ${size}px "${style.font}"`;
}

/**
 * Chooses sizes so that the ink, not the advance width, fills `width`. It leaves the context's
 * font and letter spacing changed, so callers must set both again before painting.
 */
function measure(context: Context, style: Lettering, width: number): Line[] {
  const lines = style.lines.split('|').map((line) => ({ text: line.replace('~', ''), isSmall: line.startsWith('~') }));
  const measureAt = (text: string, size: number) => {
    context.font = fontOf(style, size);
    context.letterSpacing = `${(style.tracking ?? 0) * size}px`;
    const box = context.measureText(text);
    const ink = box.actualBoundingBoxRight + box.actualBoundingBoxLeft;
    return { size, width: ink, ascent: box.actualBoundingBoxAscent, descent: box.actualBoundingBoxDescent };
  };
  // Text width grows in proportion to the font size, so one measurement at 100px is enough: ink of
  // 550px for a target of 1100px gives size 200.
  const fitting = (text: string) => (100 * width) / measureAt(text, 100).width;
  const large = lines.filter((line) => !line.isSmall);
  // The size at which the widest large line fits. If all lines are small this is `Infinity`, and
  // the limit of 0.8 of the width below decides alone.
  const least = Math.min(...large.map((line) => fitting(line.text)));
  return lines.map((line) => {
    // Keeps a short word from towering over the rest: if the longest line fits at 100px and this
    // one would fit at 300px, it gets 190px.
    const own = Math.min(fitting(line.text), least * 1.9);
    const size = line.isSmall ? Math.min(least * 0.42, fitting(line.text) * 0.8) : style.isEven ? least : own;
    return { ...line, ...measureAt(line.text, size) };
  });
}

/** Draws the title from `top` down, centred on `middle`. Returns its bottom edge. */
function drawTitle(context: Context, style: Lettering, middle: number, top: number, width: number): number {
  const lines = measure(context, style, width);
  const gap = width * (style.lineGap ?? 0.045);
  let y = top;
  context.textAlign = 'left';
  context.lineJoin = 'round';
  for (const line of lines) {
    context.font = fontOf(style, line.size);
    context.letterSpacing = `${(style.tracking ?? 0) * line.size}px`;
    const left = context.measureText(line.text).actualBoundingBoxLeft;
    // Places the ink's left edge at `middle - line.width / 2`. `actualBoundingBoxLeft` counts from
    // the text origin, so this holds only with the left alignment set above.
    const x = middle - line.width / 2 + left;
    const baseline = y + line.ascent;
    const paint = context.createLinearGradient(0, y, 0, baseline + line.descent);
    paint.addColorStop(0, style.fill[0]);
    paint.addColorStop(1, style.fill[1]);
    if (style.drop) {
      context.fillStyle = style.drop;
      const far = Math.max(2, line.size * 0.055);
      // Copies one pixel apart, from the farthest to the nearest, join into a solid block instead
      // of a detached shadow. At size 200 there are 11 of them.
      for (let step = far; step > 0; step -= 1) context.fillText(line.text, x + step, baseline + step);
    }
    if (style.outline) {
      context.strokeStyle = style.outline;
      // The stroke is centred on the letter's edge, and the fill painted later covers its inner
      // half. About 0.07 of the size stays visible outside.
      context.lineWidth = line.size * 0.14;
      context.strokeText(line.text, x, baseline);
    }
    if (style.glow) {
      context.shadowColor = style.glow;
      // A wide, faint halo first, then a tight, bright one.
      for (const blur of [0.45, 0.16]) {
        context.shadowBlur = line.size * blur;
        context.fillStyle = style.glow;
        context.fillText(line.text, x, baseline);
      }
    }
    // Turns the glow off for the final fill and also for the next line's drop shadow and outline.
    context.shadowBlur = 0;
    context.fillStyle = paint;
    context.fillText(line.text, x, baseline);
    y = baseline + line.descent + gap;
  }
  context.letterSpacing = '0px';
  return y - gap;
}

/**
 * Must use the same sizes and gap as `drawTitle`, or the title will miss its place on the poster.
 * The sum starts at `-gap` because there is one gap fewer than there are lines.
 */
function titleHeight(context: Context, style: Lettering, width: number): number {
  const lines = measure(context, style, width);
  const gap = width * (style.lineGap ?? 0.045);
  return lines.reduce((sum, line) => sum + line.ascent + line.descent + gap, -gap);
}

/** Draws only the title, on a transparent canvas that is cropped to its size. */
export function drawLogo(style: Lettering): OffscreenCanvas {
  const width = 1100;
  // Leaves 150px on each side, and above the title, for glow, outline and drop shadow, which reach
  // beyond the measured ink.
  const sheet = new OffscreenCanvas(width + 300, 2600);
  const context = sheet.getContext('2d', { willReadFrequently: true })!;
  drawTitle(context, { ...style, fill: style.light ?? style.fill }, sheet.width / 2, 150, width);
  const box: Box = inkBox(context, sheet.width, sheet.height);
  // Fits the logo into 640 by 300 without distortion. A box of 1100 by 500 is limited by its width
  // and becomes about 640 by 291.
  const scale = Math.min(640 / box.width, 300 / box.height);
  const logo = new OffscreenCanvas(Math.ceil(box.width * scale), Math.ceil(box.height * scale));
  const out = logo.getContext('2d')!;
  out.imageSmoothingQuality = 'high';
  out.drawImage(sheet, box.left, box.top, box.width, box.height, 0, 0, logo.width, logo.height);
  return logo;
}

export interface Billing {
  names: string[];
  tagline: string;
  credits: string;
}

/**
 * Writes one centred line with its baseline at `y`. Text wider than `widest` is squeezed
 * horizontally and keeps its height: 1000px in a space of 860px is scaled to 0.86.
 */
function spaced(
  context: Context,
  text: string,
  font: string,
  tracking: number,
  middle: number,
  y: number,
  widest: number,
) {
  context.font = font;
  context.letterSpacing = `${tracking}px`;
  context.textAlign = 'center';
  const width = context.measureText(text).width;
  context.save();
  context.translate(middle, y);
  if (width > widest) context.scale(widest / width, 1);
  // Letter spacing also follows the last letter, which would leave the visible text half a space
  // too far left.
  context.fillText(text, tracking / 2, 0);
  context.restore();
  context.letterSpacing = '0px';
}

/** A poster: the picture, its title, the names above and the small print below. */
export function drawPoster(picture: OffscreenCanvas, style: Lettering, billing: Billing): OffscreenCanvas {
  const { width, height } = picture;
  const poster = new OffscreenCanvas(width, height);
  const context = poster.getContext('2d')!;
  context.drawImage(picture, 0, 0);
  const titleWidth = width * (style.width ?? 0.84);
  const tall = titleHeight(context, style, titleWidth);
  const place = style.place ?? 'bottom';
  // The space below this line is kept for the tagline and the credits. A title at the bottom ends
  // 0.045 of the height above it, at 0.86.
  const bottom = height * 0.905;
  // Cards show the rating in the upper corner, so a title at the top begins below it.
  const top =
    place === 'top' ? height * 0.165 : place === 'middle' ? (height - tall) / 2 : bottom - tall - height * 0.045;

  const shade = style.shade ?? '#000000';
  if (shade !== 'none') {
    const edge = place === 'top' ? top + tall * 1.7 : top - height * 0.1;
    // Runs from transparent at `edge` to dark at the poster's top or bottom. The alpha digits are
    // appended to the colour, so `shade` has to be "none" or in the six-digit form.
    const gradient = context.createLinearGradient(0, edge, 0, place === 'top' ? 0 : height);
    gradient.addColorStop(0, `${shade}00`);
    gradient.addColorStop(0.55, `${shade}80`);
    gradient.addColorStop(1, `${shade}d0`);
    context.fillStyle = gradient;
    context.fillRect(0, place === 'top' ? 0 : edge, width, place === 'top' ? edge : height - edge);
  }
  const small = context.createLinearGradient(0, height * 0.9, 0, height);
  // The stops are added even when there is no shade, and "none00" would make `addColorStop` throw,
  // hence the black substitute.
  small.addColorStop(0, `${shade === 'none' ? '#000000' : shade}00`);
  small.addColorStop(1, `${shade === 'none' ? '#000000' : shade}90`);
  if (shade !== 'none') {
    context.fillStyle = small;
    context.fillRect(0, height * 0.9, width, height * 0.1);
  }

  context.save();
  if (style.tilt) {
    // Rotates about the centre of the title block. The `restore` after drawing keeps the small
    // print level.
    context.translate(width / 2, top + tall / 2);
    context.rotate(style.tilt);
    context.translate(-width / 2, -top - tall / 2);
  }
  const end = drawTitle(context, style, width * (style.middle ?? 0.5), top, titleWidth);
  context.restore();

  context.fillStyle = style.ink ?? (style.shade === '#ffffff' ? style.fill[1] : '#ffffff');
  context.globalAlpha = 0.92;
  // One percent of the width, so the small print scales with the poster.
  const unit = width / 100;
  // Under a title at the top the tagline follows the title's real end; otherwise it has a fixed
  // place near the bottom.
  const taglineY = place === 'top' ? end + unit * 6.5 : bottom + unit * 0.4;
  spaced(
    context,
    billing.tagline.toUpperCase(),
    `400 ${unit * 2.35}px "Marcellus"`,
    unit * 0.38,
    width / 2,
    taglineY,
    width * 0.86,
  );
  context.globalAlpha = 0.8;
  const namesY = place === 'top' ? height * 0.055 : height * 0.06;
  spaced(
    context,
    billing.names.join('     ').toUpperCase(),
    `400 ${unit * 2.2}px "Marcellus"`,
    unit * 0.5,
    width / 2,
    namesY,
    width * 0.86,
  );
  context.globalAlpha = 0.62;
  spaced(
    context,
    billing.credits.toUpperCase(),
    `300 ${unit * 2.3}px "Antonio"`,
    unit * 0.14,
    width / 2,
    height * 0.962,
    width * 0.82,
  );
  context.globalAlpha = 1;
  return poster;
}

export interface Credits {
  title: string;
  rows: (readonly [left: string, right: string])[];
}

/** Draws the closing credits in white on a transparent canvas, as an overlay for a video. */
export function drawCredits({ title, rows }: Credits): OffscreenCanvas {
  const canvas = new OffscreenCanvas(848, 480);
  const context = canvas.getContext('2d')!;
  const step = 31;
  // Centres a block of the title, one empty step and the rows, with 10px added because y is a
  // baseline. Four rows give a top of 157 and a first row at 219.
  const top = (canvas.height - (rows.length + 2) * step) / 2 + 10;
  context.fillStyle = '#ffffff';
  context.shadowColor = '#000000';
  context.shadowBlur = 8;
  spaced(context, title.toUpperCase(), '400 25px "Marcellus"', 4, canvas.width / 2, top, 760);
  rows.forEach(([left, right], index) => {
    const y = top + (index + 2) * step;
    // `spaced` leaves its own font and centred alignment behind, so each row sets both again. The
    // two columns meet around the middle with a gap of 28px.
    context.font = '400 16px "Marcellus"';
    context.globalAlpha = 0.75;
    context.textAlign = 'right';
    context.fillText(left, canvas.width / 2 - 14, y);
    context.globalAlpha = 1;
    context.textAlign = 'left';
    context.fillText(right, canvas.width / 2 + 14, y);
  });
  return canvas;
}
