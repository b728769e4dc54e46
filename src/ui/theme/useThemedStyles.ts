import { createContext, useContext } from 'react';
import { StyleSheet } from 'react-native';
import { buildColors, type ThemeColors } from './colors';
import { THEME_CATALOG, type ThemePalette } from './palettes';
import { DEFAULT_THEME, type ResolvedTheme } from './themeCache';
import type { ThemeId } from './themeIds';

/** The roles with a few renamed for screens that paint their root and plain panels. */
type ScreenColors = ThemeColors & Readonly<Record<'surface' | 'surfaceLight' | 'card', string>>;

interface ThemeValue {
  colors: ScreenColors;
  isDark: true;
  /** What is drawn: the theme's row, in winter colours while the winter look is on. */
  palette: ThemePalette;
  theme: ResolvedTheme;
  /** Ends once the backend has answered; fails with a message of its own or the request's failure. */
  setThemeId(themeId: ThemeId): Promise<void>;
  refreshTheme(): void;
}

// Palettes are constants, so what is made of one is made once for the whole app and not in every component.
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

/** Apart from the theme itself, so that a component that only needs colours is not redrawn by every answer. */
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

/** Writes a factory for `useThemedStyles`, beside the component: `const styles = themed((colors) => ({ ... }))`. */
export function themed<const Styles extends StyleDefinitions>(factory: StyleFactory<Styles>): StyleFactory<Styles> {
  return factory;
}

/** One style sheet is made for each factory and palette, so the factory must be defined outside the component. */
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
