import { createContext, useContext } from 'react';
import { StyleSheet } from 'react-native';
import { buildColors, type ThemeColors } from './colors';
import { THEME_CATALOG, type ThemePalette } from './palettes';
import { DEFAULT_THEME, type ResolvedTheme } from './themeCache';
import type { ThemeId } from './themeIds';

/** `ThemeColors` with a few aliases, and with the screen root's colour as `background`. */
type ScreenColors = ThemeColors & Readonly<Record<'surface' | 'surfaceLight' | 'card', string>>;

interface ThemeValue {
  colors: ScreenColors;
  isDark: true;
  /** The theme in use, in winter colours while the winter look is on. */
  palette: ThemePalette;
  theme: ResolvedTheme;
  /** Resolves once the backend has confirmed. Rejects with a message for the user, or with the request's error. */
  setThemeId(themeId: ThemeId): Promise<void>;
  refreshTheme(): void;
}

// Palettes are constants, so colours and style sheets are cached per palette for the whole app.
const rolesOf = new WeakMap<ThemePalette, ThemeColors>();
const sheetsOf = new WeakMap<ThemePalette, WeakMap<object, unknown>>();

function colorsOf(palette: ThemePalette): ThemeColors {
  let roles = rolesOf.get(palette);
  if (!roles) {
    roles = buildColors(palette);
    rolesOf.set(palette, roles);
  }
  return roles;
}

export function screenColors(palette: ThemePalette): ScreenColors {
  const roles = colorsOf(palette);
  return {
    ...roles,
    background: roles.darkBackground,
    surface: roles.darkSurface,
    surfaceLight: roles.darkSurfaceLight,
    card: roles.darkCard,
    text: roles.white,
  };
}

export const ThemeContext = createContext<ThemeValue>({
  colors: screenColors(THEME_CATALOG.nimbo),
  isDark: true,
  palette: THEME_CATALOG.nimbo,
  theme: DEFAULT_THEME,
  setThemeId: async () => {},
  refreshTheme: () => {},
});

/** Separate from `ThemeContext`, so that components that only need colours don't re-render after every response. */
export const PaletteContext = createContext<ThemePalette>(THEME_CATALOG.nimbo);

/** Outside the provider this is the default theme, which cannot be changed. */
export function useTheme(): ThemeValue {
  return useContext(ThemeContext);
}

export function useThemeColors(): ThemeColors {
  return colorsOf(useContext(PaletteContext));
}

type StyleDefinitions = Parameters<typeof StyleSheet.create>[0];
type StyleFactory<Styles> = (colors: ThemeColors) => Styles;

/** Gives a factory for `useThemedStyles` its type. Used as `const themedStyles = themed((colors) => ({ ... }))`. */
export function themed<const Styles extends StyleDefinitions>(factory: StyleFactory<Styles>): StyleFactory<Styles> {
  return factory;
}

/** A style sheet is made for each factory and palette, so the factory must be defined outside the component. */
export function useThemedStyles<const Styles extends StyleDefinitions>(factory: StyleFactory<Styles>): Styles {
  const palette = useContext(PaletteContext);
  let sheets = sheetsOf.get(palette);
  if (!sheets) {
    sheets = new WeakMap();
    sheetsOf.set(palette, sheets);
  }
  const cached = sheets.get(factory);
  if (cached) return cached as Styles;
  const sheet = StyleSheet.create(factory(colorsOf(palette)));
  sheets.set(factory, sheet);
  return sheet as Styles;
}
