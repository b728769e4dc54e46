import { type SubtitleEdgeThickness, type SubtitleStyle, subtitleRgba } from '#/core/settings/values/subtitleStyle';

interface Shift {
  x: number;
  y: number;
}

interface SubtitleEdgeRecipe {
  shadow?: Shift & { color: string; blur: number };
  /** Copies of the text that are drawn behind it, as an outline or a highlight. */
  copies: (Shift & { color: string })[];
}

export const BOX_PADDING = { across: 12, down: 4 };
export const ROW_PADDING = 24;
/** Font size at which a text's width is measured. Larger screens scale it, like the paddings. */
export const MEASURED_FONT_PX = 100;

const THICKNESS_SCALE: Readonly<Record<SubtitleEdgeThickness, number>> = { thin: 0.5, normal: 1, thick: 2 };

/** Offsets of the text copies that form an outline: eight directions, or 16 for a thick one, to avoid notches. */
function phoneOutlineOffsets(fontPx: number, thickness: SubtitleEdgeThickness): Shift[] {
  const scale = THICKNESS_SCALE[thickness];
  const reach = Math.max(scale, 0.05 * fontPx * scale);
  const turned = (x: number, y: number) => [
    { x, y },
    { x: -y, y: x },
    { x: -x, y: -y },
    { x: y, y: -x },
  ];
  const [far, near] = [0.924 * reach, 0.383 * reach];
  return [
    ...turned(reach, 0),
    ...turned(reach, reach),
    ...(scale > 1 ? [...turned(far, near), ...turned(near, far)] : []),
  ];
}

export function subtitleEdgeRecipe(style: SubtitleStyle, fontPx: number): SubtitleEdgeRecipe {
  const faded = (color: string, alpha: number) =>
    subtitleRgba(color, Math.round(alpha * style.textOpacity * 1000) / 1000);
  switch (style.edgeStyle) {
    case 'dropShadow':
      return {
        shadow: { color: faded('#000000', 0.9), x: 0.06 * fontPx, y: 0.06 * fontPx, blur: 0.35 * fontPx },
        copies: [],
      };
    case 'outline': {
      const color = faded('#000000', 0.95);
      return { copies: phoneOutlineOffsets(fontPx, style.edgeThickness).map((shift) => ({ ...shift, color })) };
    }
    case 'raised':
    case 'depressed': {
      const depth = Math.max(1, 0.05 * fontPx);
      const dark = style.edgeStyle === 'raised' ? depth : -depth;
      return {
        shadow: { color: faded('#000000', 0.95), x: dark, y: dark, blur: Math.max(1, 0.8 * depth) },
        copies: [{ color: faded('#FFFFFF', 0.45), x: -0.6 * dark, y: -0.6 * dark }],
      };
    }
    default:
      return { copies: [] };
  }
}

/** Keeps the text above the player's controls while they are visible. */
export function styleExampleBottomPx(viewHeight: number, userBottomPx: number, controlsHeightPx: number): number {
  if (controlsHeightPx <= 0) return userBottomPx;
  return Math.max(userBottomPx, Math.round(controlsHeightPx) + Math.max(8, Math.round(viewHeight * 0.02)));
}

/** The font size at which no line wraps in a row of this width, at most `fontPx`. */
export function fittedFontPx(fontPx: number, rowWidth: number, measuredWidth: number): number {
  const room = rowWidth - 2 * ROW_PADDING - 2 * BOX_PADDING.across;
  if (room <= 0) return fontPx;
  return Math.min(fontPx, Math.floor((room / (measuredWidth / MEASURED_FONT_PX + 0.12)) * 10) / 10);
}
