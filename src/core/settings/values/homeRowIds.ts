const CATALOG_ROW_PREFIX = 'catalog:';

/** Possible ids of the public metadata add-on, the current one first. */
export const CINEMETA_ADDON_IDS = ['com.linvo.cinemeta', 'com.stremio.cinemeta'] as const;

/** Row ids of earlier versions, with the catalog of the public metadata add-on that each one shows. */
const LEGACY_HOME_ROW_CATALOGS: Readonly<Record<string, { type: string; catalogId: string }>> = {
  popularMovies: { type: 'movie', catalogId: 'top' },
  popularSeries: { type: 'series', catalogId: 'top' },
  topMovies: { type: 'movie', catalogId: 'imdbRating' },
  topSeries: { type: 'series', catalogId: 'imdbRating' },
};

export function catalogRowKey(addonId: string, type: string, catalogId: string): string {
  return `${CATALOG_ROW_PREFIX}${addonId}:${type}:${catalogId}`;
}

/** The current id of a stored row, or undefined if the row no longer exists. */
export function resolveHomeRowId(id: string, available: readonly string[]): string | undefined {
  if (available.includes(id)) return id;
  const catalog = Object.hasOwn(LEGACY_HOME_ROW_CATALOGS, id) ? LEGACY_HOME_ROW_CATALOGS[id] : undefined;
  if (!catalog) return undefined;
  return CINEMETA_ADDON_IDS.map((addonId) => catalogRowKey(addonId, catalog.type, catalog.catalogId)).find((key) =>
    available.includes(key),
  );
}
