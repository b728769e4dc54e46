/*
 * Connects the theme store to React: it picks the palette for the current theme and season, hands
 * it down through two contexts and paints the native root background to match. The store reads and
 * saves the theme through `requestTheme`.
 */
import { type ReactNode, useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { apiClient } from '#/core/requests/apiClient';
import { setRootBackground } from '#/platform/device/screen';
import { WINTER_PALETTE } from '#/ui/winter/winterLogic';
import { useWinter } from '#/ui/winter/winterSeason';
import { recolorPalette, THEME_CATALOG, type ThemePalette } from './palettes';
import { displayThemeId } from './themeCache';
import { THEME_IDS, type ThemeId } from './themeIds';
import { createThemeStore, type ThemeRequest } from './themeStore';
import { PaletteContext, screenColors, ThemeContext } from './useThemedStyles';

/**
 * Built once at load, so a theme's winter palette is the same object on every render and the
 * background effect runs only on a real change.
 */
const winterCatalog = Object.fromEntries(
  THEME_IDS.map((id) => [id, recolorPalette(THEME_CATALOG[id], WINTER_PALETTE)]),
) as Record<ThemeId, ThemePalette>;

const requestTheme: ThemeRequest = async (profileId, themeId, signal) => {
  // Names the profile, since another one may be active by the time the request is sent.
  const options = { headers: { 'X-Profile-Id': profileId }, signal };
  // No `themeId` means read the saved theme, while a given one is saved.
  const response = await (themeId === undefined
    ? apiClient.get('/profiles/theme', options)
    : apiClient.patch('/profiles/theme', { themeId }, options));
  return response.data.data;
};

/** The outermost provider: gives every screen the colours of the active profile's theme, from the first frame. */
export function ThemeProvider({ children }: { children: ReactNode }) {
  // The initializer function runs only on the first render, so the provider keeps one store for
  // its whole life.
  const [{ store, connect }] = useState(() => createThemeStore(requestTheme));
  const { theme, setThemeId, refreshTheme } = useStore(store);
  const { render } = useWinter();
  // Winter replaces the colours alone. The theme's id, name and description stay those of the
  // chosen theme.
  const palette = (render ? winterCatalog : THEME_CATALOG)[displayThemeId(theme)];

  useEffect(() => connect(), [connect]);
  useEffect(() => setRootBackground(palette.background0), [palette]);

  const colors = screenColors(palette);
  return (
    <PaletteContext value={palette}>
      <ThemeContext value={{ colors, isDark: true, palette, theme, setThemeId, refreshTheme }}>{children}</ThemeContext>
    </PaletteContext>
  );
}
