/** The themes in the order that pickers show them. The account keeps a profile's by its id. */
export const THEME_IDS = ['nimbo', 'graphite', 'aurora', 'prism', 'ember', 'grove', 'blossom', 'gilded'] as const;
export type ThemeId = (typeof THEME_IDS)[number];
export const DEFAULT_THEME_ID: ThemeId = 'nimbo';

/** The backend's answers and the device's cache must speak of this version of the table. */
export const THEME_CATALOG_VERSION = 2;

export function isThemeId(value: unknown): value is ThemeId {
  return THEME_IDS.includes(value as ThemeId);
}

export function normalizeThemeId(value: unknown): ThemeId {
  return isThemeId(value) ? value : DEFAULT_THEME_ID;
}
