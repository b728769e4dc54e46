/*
 * Defines the subtitle style and layout and turns untrusted stored or synced values into usable
 * ones. Style and layout take separate paths: a style is completed field by field from a fallback,
 * whereas a layout is accepted as a whole or not at all. Layouts are percentages of the screen's
 * height, which `subtitleLayout` turns into pixels and two other functions compute back from
 * pixels. The helpers at the end serve sliders, labels and colours. All of it is free of shared
 * mutable state, so calls need no set order.
 */
import { clamp } from '#/core/values/numbers';
import { asRecord } from '#/core/values/records';

/**
 * These lists feed both the types below and the runtime checks in `normalizeSubtitleStyle`, so a
 * new option must be added here to be accepted from storage.
 */
const SUBTITLE_BACKGROUND_STYLES = ['none', 'box', 'window'] as const;
const SUBTITLE_EDGE_STYLES = ['none', 'outline', 'dropShadow', 'raised', 'depressed'] as const;
const SUBTITLE_EDGE_THICKNESSES = ['thin', 'normal', 'thick'] as const;

export type SubtitleBackgroundStyle = (typeof SUBTITLE_BACKGROUND_STYLES)[number];
export type SubtitleEdgeStyle = (typeof SUBTITLE_EDGE_STYLES)[number];
export type SubtitleEdgeThickness = (typeof SUBTITLE_EDGE_THICKNESSES)[number];

/** Size and position are in `SubtitleLayout`. */
export interface SubtitleStyle {
  fontFamily: string;
  /** #RRGGBB in capitals, like `backgroundColor`. */
  textColor: string;
  /**
   * A fraction that normalising clamps to 0.25 to 1, so a stored value cannot make the text
   * invisible.
   */
  textOpacity: number;
  /** `box` is a band behind each line, `window` one box around all lines. */
  backgroundStyle: SubtitleBackgroundStyle;
  backgroundColor: string;
  /**
   * From 0 to 1. It has a value even when `backgroundStyle` is `none`.
   */
  backgroundOpacity: number;
  edgeStyle: SubtitleEdgeStyle;
  edgeThickness: SubtitleEdgeThickness;
  /** A multiple of the font size. */
  lineHeight: number;
  keepFileStyling: boolean;
}

export const DEFAULT_SUBTITLE_STYLE: Readonly<SubtitleStyle> = {
  fontFamily: 'sans-serif',
  textColor: '#FFFFFF',
  textOpacity: 1,
  backgroundStyle: 'none',
  backgroundColor: '#000000',
  backgroundOpacity: 0.5,
  edgeStyle: 'dropShadow',
  edgeThickness: 'normal',
  lineHeight: 1.3,
  keepFileStyling: true,
};

export interface SubtitleLayout {
  /** 100 is the base size for the kind of screen. */
  sizePercent: number;
  /** Gap below the subtitles, in percent of the screen's height. */
  positionPercent: number;
}

type SubtitleScreen = 'tv' | 'phone' | 'pc' | 'web';

/** Font size at 100 %, as a share of the screen's height. */
const SUBTITLE_BASE_EM: Readonly<Record<SubtitleScreen, number>> = {
  tv: 0.05,
  phone: 0.0533,
  pc: 0.0472,
  web: 0.0472,
};
/**
 * In percent of the screen's height, like `positionPercent`.
 */
const SUBTITLE_DEFAULT_POSITION: Readonly<Record<SubtitleScreen, number>> = { tv: 6, phone: 8, pc: 3, web: 5 };

export interface ValueRange {
  min: number;
  max: number;
  step: number;
}

export const SUBTITLE_SIZE_RANGE: ValueRange = { min: 50, max: 200, step: 5 };
export const SUBTITLE_POSITION_RANGE: ValueRange = { min: 0, max: 30, step: 1 };
/**
 * Opacity ranges are in percent, while the style stores fractions: 25 here corresponds to 0.25
 * there.
 */
export const SUBTITLE_TEXT_OPACITY_RANGE: ValueRange = { min: 25, max: 100, step: 5 };
export const SUBTITLE_BACKGROUND_OPACITY_RANGE: ValueRange = { min: 0, max: 100, step: 5 };
/** The smallest size accepted from other devices, which may be smaller than this editor offers. */
const SUBTITLE_SIZE_FLOOR = 25;

const isNumber = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value);
const roundTo = (value: number, digits: number) => Math.round(value * 10 ** digits) / 10 ** digits;
/**
 * The lower bound is the floor of 25, not the editor's minimum of 50, so a synced size of 30 is
 * kept.
 */
const clampSize = (value: number) => clamp(value, SUBTITLE_SIZE_FLOOR, SUBTITLE_SIZE_RANGE.max);
const clampPosition = (value: number) => clamp(value, SUBTITLE_POSITION_RANGE.min, SUBTITLE_POSITION_RANGE.max);

const oneOf = <Option extends string>(options: readonly Option[], value: unknown): Option | undefined =>
  options.find((option) => option === value);

/**
 * Returns the first candidate with six or eight hex digits after the `#`, so an invalid colour
 * gives way to the next one.
 */
function firstColor(...candidates: unknown[]): string | undefined {
  for (const value of candidates) {
    if (typeof value === 'string' && /^#(?:[0-9a-f]{6}|[0-9a-f]{8})$/i.test(value)) {
      // Cuts off an alpha pair, since opacity has its own field: `#ffcc00aa` becomes `#FFCC00`.
      return value.slice(0, 7).toUpperCase();
    }
  }
  return undefined;
}

/**
 * Completes a stored or synced style. Missing and invalid fields come from `fallback`. Styles of earlier versions have
 * a shadow flag in place of an edge style, and no background style: they show a background if its opacity is above 0.
 */
export function normalizeSubtitleStyle(
  value: unknown,
  fallback: Readonly<SubtitleStyle> = DEFAULT_SUBTITLE_STYLE,
): SubtitleStyle {
  const given = asRecord(value);
  // The first boolean wins, so a `textShadow` of false is not overridden by `shadowEnabled`.
  const shadow = [given.textShadow, given.shadowEnabled].find((flag) => typeof flag === 'boolean');
  // Undefined must stay distinct from 0: without a valid background style, 0 means `none`, whereas
  // undefined takes the style of the fallback.
  const opacity = isNumber(given.backgroundOpacity) ? clamp(given.backgroundOpacity, 0, 1) : undefined;
  // Clamps the given value, but checks a fallback just for being a finite number, so the fallback
  // should already be within range.
  const numberWithin = (name: 'textOpacity' | 'lineHeight', min: number, max: number) => {
    const own = given[name];
    if (isNumber(own)) return clamp(own, min, max);
    return isNumber(fallback[name]) ? fallback[name] : DEFAULT_SUBTITLE_STYLE[name];
  };
  // A valid new field takes priority over the older flags: `edgeStyle: 'outline'` stays even if
  // `textShadow` is false.
  return {
    fontFamily:
      typeof given.fontFamily === 'string' && given.fontFamily.trim() !== ''
        ? given.fontFamily
        : fallback.fontFamily || DEFAULT_SUBTITLE_STYLE.fontFamily,
    textColor: firstColor(given.textColor, given.color, fallback.textColor) ?? DEFAULT_SUBTITLE_STYLE.textColor,
    textOpacity: numberWithin('textOpacity', 0.25, 1),
    backgroundStyle:
      oneOf(SUBTITLE_BACKGROUND_STYLES, given.backgroundStyle) ??
      (opacity === undefined ? fallback.backgroundStyle : opacity > 0 ? 'box' : 'none'),
    backgroundColor:
      firstColor(given.backgroundColor, fallback.backgroundColor) ?? DEFAULT_SUBTITLE_STYLE.backgroundColor,
    backgroundOpacity:
      opacity ??
      (isNumber(fallback.backgroundOpacity) ? fallback.backgroundOpacity : DEFAULT_SUBTITLE_STYLE.backgroundOpacity),
    edgeStyle:
      oneOf(SUBTITLE_EDGE_STYLES, given.edgeStyle) ??
      (shadow === undefined ? fallback.edgeStyle : shadow ? 'dropShadow' : 'none'),
    edgeThickness:
      oneOf(SUBTITLE_EDGE_THICKNESSES, given.edgeThickness) ??
      oneOf(SUBTITLE_EDGE_THICKNESSES, fallback.edgeThickness) ??
      DEFAULT_SUBTITLE_STYLE.edgeThickness,
    lineHeight: numberWithin('lineHeight', 0.8, 3),
    keepFileStyling: typeof given.keepFileStyling === 'boolean' ? given.keepFileStyling : fallback.keepFileStyling,
  };
}

export interface SubtitleStyleWire extends SubtitleStyle {
  /** For versions without edge styles. */
  textShadow: boolean;
}

/**
 * Copies the fields by name, so extra properties on the object are not sent. `textShadow` is
 * derived from the edge style, which keeps the two consistent.
 */
export function subtitleStyleToWire(style: SubtitleStyle): SubtitleStyleWire {
  const { fontFamily, textColor, textOpacity, backgroundStyle, backgroundColor, backgroundOpacity, edgeStyle } = style;
  return {
    fontFamily,
    textColor,
    textOpacity,
    backgroundStyle,
    backgroundColor,
    backgroundOpacity,
    edgeStyle,
    textShadow: edgeStyle !== 'none',
    edgeThickness: style.edgeThickness,
    lineHeight: style.lineHeight,
    keepFileStyling: style.keepFileStyling,
  };
}

export function defaultSubtitleLayout(screen: SubtitleScreen): SubtitleLayout {
  return { sizePercent: 100, positionPercent: SUBTITLE_DEFAULT_POSITION[screen] };
}

/** Undefined unless both numbers are valid. */
export function readSubtitleLayout(value: unknown): SubtitleLayout | undefined {
  const { sizePercent, positionPercent } = asRecord(value);
  // Half a layout counts as none, which lets callers fall back to another source instead of mixing
  // values from two.
  if (!isNumber(sizePercent) || !isNumber(positionPercent)) return undefined;
  return { sizePercent: clampSize(sizePercent), positionPercent: clampPosition(positionPercent) };
}

interface SubtitleLayoutRequest {
  screenHeightPx: number;
  screen: SubtitleScreen;
  sizePercent?: number;
  positionPercent?: number;
  /** Height that system bars cover at the bottom. Subtitles stay above them. */
  safeBottomPx?: number;
}

/**
 * Missing or invalid sizes and positions take the screen's defaults. On a television 1000 px high,
 * that gives a font of 50 px and a gap of 60 px; a `safeBottomPx` of 80 would raise the gap to 80,
 * as the larger one wins and they are not added.
 */
export function subtitleLayout(request: SubtitleLayoutRequest): { fontPx: number; bottomPx: number } {
  const { screen, sizePercent, positionPercent, safeBottomPx } = request;
  // Turns negative and invalid heights into 0, so the results are never NaN.
  const atLeastZero = (value: unknown) => (isNumber(value) && value > 0 ? value : 0);
  const height = atLeastZero(request.screenHeightPx);
  const size = isNumber(sizePercent) ? clampSize(sizePercent) : 100;
  const position = isNumber(positionPercent) ? clampPosition(positionPercent) : SUBTITLE_DEFAULT_POSITION[screen];
  return {
    fontPx: roundTo((SUBTITLE_BASE_EM[screen] * height * size) / 100, 2),
    bottomPx: roundTo(Math.max((position / 100) * height, atLeastZero(safeBottomPx)), 2),
  };
}

/**
 * The reverse of the font calculation in `subtitleLayout`, limited to 25 to 200 %. A font of 20 px
 * on a television 500 px high is 20 / 25, so 80 %. Unusable input, including a height of 0, gives
 * the base size.
 */
export function sizePercentForEm(fontPx: unknown, screenHeightPx: unknown, screen: SubtitleScreen): number {
  if (!isNumber(fontPx) || !isNumber(screenHeightPx) || screenHeightPx <= 0) return 100;
  return roundTo(clampSize((fontPx / (SUBTITLE_BASE_EM[screen] * screenHeightPx)) * 100), 2);
}

/**
 * Limits the gap to 30 %: 200 px of 400 px would be 50 % and becomes 30. Unusable input gives 0,
 * not the screen's default position.
 */
export function positionPercentForGap(gapPx: unknown, screenHeightPx: unknown): number {
  if (!isNumber(gapPx) || !isNumber(screenHeightPx) || screenHeightPx <= 0) return 0;
  return roundTo(clampPosition((gapPx / screenHeightPx) * 100), 2);
}

export function snapSubtitleValue(value: unknown, { min, max, step }: ValueRange): number {
  if (!isNumber(value)) return min;
  // Steps count from `min`, not from 0. Clamping comes after rounding because the nearest step can
  // lie beyond `max`; the final rounding removes floating-point remainders of fractional steps.
  return roundTo(clamp(min + Math.round((value - min) / step) * step, min, max), 3);
}

/** Lowers the slider's minimum for a stored size that is smaller than the editor offers. */
export function subtitleSizeSliderMin(sizePercent: unknown): number {
  if (!isNumber(sizePercent) || sizePercent >= SUBTITLE_SIZE_RANGE.min) return SUBTITLE_SIZE_RANGE.min;
  // Rounding down keeps the stored size within the slider: 37 gives a minimum of 35.
  return Math.max(SUBTITLE_SIZE_FLOOR, Math.floor(sizePercent / SUBTITLE_SIZE_RANGE.step) * SUBTITLE_SIZE_RANGE.step);
}

/**
 * Whole numbers show no decimal: 7.96 rounds to 8 and becomes `8%`.
 */
export function formatSubtitlePercent(value: number): string {
  return `${roundTo(value, 1)}%`;
}

export function subtitleRgba(color: unknown, alpha: unknown): string {
  const digits = typeof color === 'string' ? color.replace('#', '') : '';
  // Missing or unreadable digits parse to NaN, which `|| 0` turns into 0, so an invalid colour
  // ends up black.
  const [red, green, blue] = [0, 2, 4].map((start) => Number.parseInt(digits.slice(start, start + 2), 16) || 0);
  return `rgba(${red}, ${green}, ${blue}, ${isNumber(alpha) ? clamp(alpha, 0, 1) : 1})`;
}

/**
 * True for outlines alone, so `edgeThickness` can hold a value that the current edge style does
 * not use.
 */
export function subtitleEdgeHasThickness(edgeStyle: SubtitleEdgeStyle): boolean {
  return edgeStyle === 'outline';
}
