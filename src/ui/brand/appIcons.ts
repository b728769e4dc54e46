import { t } from '#/i18n/messages';
import { THEME_CATALOG } from '#/ui/theme/palettes';
import { DEFAULT_THEME_ID, isThemeId, normalizeThemeId, THEME_IDS, type ThemeId } from '#/ui/theme/themeIds';

export const WINTER_APP_ICON = 'winter';
export type AppIconId = ThemeId | typeof WINTER_APP_ICON;

const APP_ICON_IDS: readonly AppIconId[] = THEME_IDS;
export const ALL_APP_ICON_IDS: readonly AppIconId[] = [...THEME_IDS, WINTER_APP_ICON];
export const DEFAULT_APP_ICON: AppIconId = DEFAULT_THEME_ID;

/** Side length of the launch logo, and the colour behind it. */
export const ADAPTIVE_FOREGROUND_DP = 245;
export const BRAND_LOADING_BACKGROUND = '#06080e';

export function normalizeAppIcon(value: unknown): AppIconId {
  return value === WINTER_APP_ICON ? value : normalizeThemeId(value);
}

export const suggestedAppIcon = normalizeAppIcon;

/** The winter icon is offered in season, and as long as it is in use. */
export function appIconChoices(winterActive: boolean, current: AppIconId | null): readonly AppIconId[] {
  return winterActive || current === WINTER_APP_ICON ? ALL_APP_ICON_IDS : APP_ICON_IDS;
}

export function appIconName(id: string): string {
  if (id === WINTER_APP_ICON) return t('Christmas');
  return THEME_CATALOG[isThemeId(id) ? id : DEFAULT_THEME_ID].name;
}

export function launchLogoKind(platform: string, apiLevel: number): 'adaptive' | 'legacy' {
  return platform === 'android' && apiLevel >= 31 ? 'adaptive' : 'legacy';
}
