import { serverProfileId } from '#/core/session/guestProfile';
import { storage } from '#/core/storage';
import { asRecord } from '#/core/values/records';
import { DEFAULT_THEME_ID, isThemeId, normalizeThemeId, THEME_CATALOG_VERSION, type ThemeId } from './themeIds';

/**
 * The profile whose theme is shown. Guests, and accounts without a chosen profile, have none and see the default theme.
 */
export interface ThemeScope {
  userId: string;
  profileId: string;
}

export interface ResolvedTheme {
  /** What the profile chose. */
  themeId: ThemeId;
  /** The theme to show, as decided by the backend. */
  effectiveThemeId: ThemeId;
  /** Increases with every change on the backend. */
  revision: number;
}

interface CachedTheme extends ThemeScope, ResolvedTheme {
  catalogVersion: typeof THEME_CATALOG_VERSION;
}

export const DEFAULT_THEME: ResolvedTheme = {
  themeId: DEFAULT_THEME_ID,
  effectiveThemeId: DEFAULT_THEME_ID,
  revision: 0,
};

/** Storage keys that determine the scope. */
export const THEME_SCOPE_KEYS: readonly string[] = ['user', 'activeProfileId', 'guestMode'];

export function readThemeScope(): ThemeScope | null {
  const profileId = serverProfileId(storage.getItem('activeProfileId'));
  const user = storage.getJSON<{ id?: unknown }>('user');
  if (!profileId || storage.getItem('guestMode') === '1') return null;
  return typeof user?.id === 'string' && user.id !== '' ? { userId: user.id, profileId } : null;
}

export function sameThemeScope(a: ThemeScope | null, b: ThemeScope | null): boolean {
  return a?.userId === b?.userId && a?.profileId === b?.profileId;
}

export function themeCacheKey(scope: ThemeScope): string {
  return `kinzo.theme.v2.${scope.userId}.${scope.profileId}`;
}

const isRevision = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0;

function parseCachedTheme(value: unknown, scope: ThemeScope): CachedTheme | null {
  const record = asRecord(value);
  if (record.userId !== scope.userId || record.profileId !== scope.profileId) return null;
  const { themeId, effectiveThemeId, revision, catalogVersion } = record;
  if (!isThemeId(themeId) || !isThemeId(effectiveThemeId)) return null;
  if (catalogVersion !== THEME_CATALOG_VERSION || !isRevision(revision)) return null;
  return { ...scope, themeId, effectiveThemeId, revision, catalogVersion };
}

/** Parses the `theme` of a backend response. Unknown ids become the default theme. */
export function parseThemeResponse(value: unknown): ResolvedTheme | null {
  const theme = asRecord(value);
  if (theme.catalogVersion !== THEME_CATALOG_VERSION || !isRevision(theme.revision)) return null;
  return {
    themeId: normalizeThemeId(theme.themeId),
    effectiveThemeId: normalizeThemeId(theme.effectiveThemeId),
    revision: theme.revision,
  };
}

export function readCachedResolvedTheme(scope: ThemeScope | null): CachedTheme | null {
  return scope && parseCachedTheme(storage.getJSON(themeCacheKey(scope)), scope);
}

export function writeCachedResolvedTheme(record: CachedTheme): void {
  try {
    storage.setJSON(themeCacheKey(record), record);
  } catch {
    // The theme applies even if it can't be cached, and the next start requests it again.
  }
}

export function displayThemeId(theme: ResolvedTheme): ThemeId {
  return normalizeThemeId(theme.effectiveThemeId);
}

/** The theme of the first frame, before the backend responds. */
export function themeForLaunch(cached: ResolvedTheme | null): ResolvedTheme {
  if (!cached) return DEFAULT_THEME;
  return { themeId: cached.themeId, effectiveThemeId: displayThemeId(cached), revision: cached.revision };
}
