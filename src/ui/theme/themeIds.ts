/** In display order. The backend stores these ids. */
export const THEME_IDS = ['nimbo', 'graphite', 'aurora', 'prism', 'ember', 'grove', 'blossom', 'gilded'] as const;
export type ThemeId = (typeof THEME_IDS)[number];
export const DEFAULT_THEME_ID: ThemeId = 'nimbo';

/** Backend responses and cached themes with another version are rejected. */
export const THEME_CATALOG_VERSION = 2;

export function isThemeId(value: unknown): value is ThemeId {
  return THEME_IDS.includes(value as ThemeId);
}

export function normalizeThemeId(value: unknown): ThemeId {
  return isThemeId(value) ? value : DEFAULT_THEME_ID;
}
