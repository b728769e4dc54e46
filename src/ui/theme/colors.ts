import { type PaletteColors, THEME_CATALOG } from './palettes';

type Channels = [red: number, green: number, blue: number];

function channels(color: string): Channels {
  const digits = color.replace('#', '');
  return [0, 2, 4].map((start) => Number.parseInt(digits.slice(start, start + 2), 16)) as Channels;
}

function toHex(values: Channels): string {
  return `#${values.map((value) => Math.round(value).toString(16).padStart(2, '0')).join('')}`;
}

/** `weight` is the share of `a`. */
export function mix(a: string, b: string, weight: number): string {
  const other = channels(b);
  return toHex(channels(a).map((value, index) => value * weight + (other[index] ?? 0) * (1 - weight)) as Channels);
}

export function withAlpha(color: string, alpha: number): string {
  return `rgba(${channels(color).join(', ')}, ${alpha})`;
}

/** Maps a palette to colours by purpose. Components use these, never the palette. */
export function buildColors(p: PaletteColors) {
  return {
    // brand
    primary: p.primary,
    primaryHover: p.focus,
    primaryMuted: withAlpha(p.primary, 0.12),
    accent: p.primary,
    accentBlue: p.secondary,
    secondary: p.secondary,
    focus: p.focus,
    primaryDim: withAlpha(p.primary, 0.12),
    // backgrounds
    darkBackground: p.background0,
    background: p.background1,
    rootBackground: p.background0,
    // surfaces
    darkSurface: p.surface0,
    darkSurfaceLight: p.surface1,
    darkCard: p.surface0,
    cardBackground: p.surface0,
    surfaceBackground: p.surface1,
    elevatedBackground: p.surface2,
    // text
    text: '#eeeeef',
    textSecondary: '#a4a7ad',
    textMuted: '#686c74',
    // icons
    iconInactive: mix('#ffffff', p.background0, 0.44),
    iconStrong: '#d2d4d8',
    // buttons and pop-ups
    buttonSlate: mix('#ffffff', p.background0, 0.07),
    popupButton: 'rgba(255, 255, 255, 0.08)',
    // player side panels
    playerPanelSurface: mix(p.primary, p.surface0, 0.03),
    playerPanelGradientTop: mix(p.primary, p.surface0, 0.07),
    playerPanelGradientBottom: p.surface0,
    // text on the brand colour
    textDark: p.onPrimary,
    // player timeline marks
    segIntro: '#4fc3f7',
    segRecap: '#ffd54f',
    segCredits: '#b388ff',
    segIntroPlayed: '#28627c',
    segRecapPlayed: '#806b28',
    segCreditsPlayed: '#5a4480',
    segPostCredits: '#ffffff',
    segEdge: 'rgba(0, 0, 0, 0.55)',
    // status
    success: '#22c55e',
    warning: '#f97316',
    error: '#ef4444',
    info: p.primary,
    // borders
    border: 'rgba(255, 255, 255, 0.08)',
    popupBorder: withAlpha(p.primary, 0.08),
    borderHover: withAlpha(p.focus, 0.34),
    // neutral colours
    white: '#eeeeef',
    black: '#000000',
    overlay: 'rgba(0, 0, 0, 0.6)',
    // rating stars
    starActive: '#f59e0b',
    starInactive: 'rgba(255, 255, 255, 0.18)',
    // player
    playerBackground: '#000000',
    playerControls: 'rgba(0, 0, 0, 0.7)',
    // playback progress
    progressBar: p.primary,
    progressBarBuffer: withAlpha(p.primary, 0.28),
  };
}

export type ThemeColors = Readonly<ReturnType<typeof buildColors>>;

/** The default theme's colours. Only for colours that are the same in every theme. */
export const colors: ThemeColors = buildColors(THEME_CATALOG.nimbo);
