import { CINEMETA_ADDON_IDS, catalogRowKey } from '#/core/settings/values/homeRowIds';
import { isRecord, textsIn } from '#/core/values/records';
import { t } from '#/i18n/messages';
import type { AddonCatalogEntry, CatalogExtra, CatalogRow, ManifestCatalog } from '../addonTypes';
import { safeEncodeURIComponent } from '../protocol/addonUrl';
import { isYearGenreCatalog } from './catalogChoices';

const SUPPORTED_CATALOG_EXTRAS: readonly string[] = ['search', 'genre', 'skip'];

/** Merges the three forms in which add-ons declare extras, which are the parameters of catalogue requests. */
export function normalizeCatalogExtras(catalog: ManifestCatalog): CatalogExtra[] {
  const extras = new Map<string, CatalogExtra>();
  const declared: readonly unknown[] = Array.isArray(catalog.extra) ? catalog.extra : [];
  for (const extra of declared) {
    if (!isRecord(extra) || typeof extra.name !== 'string') continue;
    const { name, isRequired, options } = extra;
    extras.set(name, { name, isRequired: isRequired === true, options: textsIn(options) });
  }
  const required = textsIn(catalog.extraRequired);
  for (const name of [...textsIn(catalog.extraSupported), ...required]) {
    const declaredExtra = extras.get(name) ?? { name, isRequired: false, options: [] };
    extras.set(name, { ...declaredExtra, isRequired: declaredExtra.isRequired || required.includes(name) });
  }
  const genres = textsIn(catalog.genres);
  const genre = extras.get('genre') ?? { name: 'genre', isRequired: false, options: [] };
  if (genres.length > 0 && genre.options.length === 0) extras.set('genre', { ...genre, options: genres });
  return [...extras.values()];
}

export interface CatalogExtraValues {
  search?: string;
  genre?: string;
  skip?: number;
}

/**
 * The last path segment of a catalogue request, such as "genre=Drama&skip=20". Never contains "skip=0", for which
 * add-ons without paging may have no response.
 */
export function buildExtraSegment({ search, genre, skip }: CatalogExtraValues = {}): string {
  const parts: string[] = [];
  if (typeof search === 'string' && search.trim()) parts.push(`search=${safeEncodeURIComponent(search.trim())}`);
  if (typeof genre === 'string' && genre.trim()) parts.push(`genre=${safeEncodeURIComponent(genre.trim())}`);
  if (typeof skip === 'number' && Number.isFinite(skip) && skip >= 1) parts.push(`skip=${Math.trunc(skip)}`);
  return parts.join('&');
}

const canServeCatalog = (extras: readonly CatalogExtra[], allowed: readonly string[]): boolean =>
  extras.every(
    ({ name, isRequired }) => !isRequired || (SUPPORTED_CATALOG_EXTRAS.includes(name) && allowed.includes(name)),
  );

const NAMES_ITS_TYPE = /\b(?:movies?|films?|series|shows?|tv(?!\+))\b/i;

/** Adds the type to names such as "Popular", which are used for films and for series. */
export function catalogRowTitle(type: string, { name, id }: Pick<ManifestCatalog, 'name' | 'id'>) {
  const isFilmOrSeries = type === 'movie' || type === 'series';
  const kind = type === 'movie' ? t('Movies') : type === 'series' ? t('TV Shows') : t('Catalog');
  const title = (name || id || '').trim();
  if (!title) return kind;
  return !isFilmOrSeries || NAMES_ITS_TYPE.test(title) ? title : t('{name} {type}', { name: title, type: kind });
}

/** Adds the years that have begun since the manifest was stored. */
function upToThisYear(years: readonly string[]): string[] {
  // Offers a new year only from February on. In January it has hardly any titles, but would be preselected.
  const thisYear = new Date(Date.now() - 31 * 86_400_000).getFullYear();
  const missing = Array.from({ length: thisYear - Math.max(...years.map(Number)) }, (_, at) => String(thisYear - at));
  return [...missing, ...years];
}

/** `allowed` lists the request parameters that the screen can provide. Leaves out catalogues that require others. */
export function buildCatalogRows(
  entries: readonly AddonCatalogEntry[],
  allowed: readonly string[] = ['skip'],
): CatalogRow[] {
  const rows = new Map<string, CatalogRow>();
  for (const { addonId, earlierIds, addonName, baseUrl, catalog, extras } of entries) {
    if (typeof catalog?.id !== 'string' || typeof catalog.type !== 'string') continue;
    const { type, id } = catalog;
    const key = catalogRowKey(addonId, type, id);
    if (rows.has(key) || !canServeCatalog(extras, allowed)) continue;
    const genreOptions = extras.find(({ name }) => name === 'genre')?.options ?? [];
    const hasEveryYear = isYearGenreCatalog({ genreOptions }) && CINEMETA_ADDON_IDS.some((one) => one === addonId);
    const takes = (wanted: string) => extras.some(({ name }) => name === wanted);
    rows.set(key, {
      key,
      earlierKeys: earlierIds.map((earlier) => catalogRowKey(earlier, type, id)),
      addonId,
      addonName,
      baseUrl,
      type,
      catalogId: id,
      title: catalogRowTitle(type, catalog),
      extras,
      genreOptions: hasEveryYear ? upToThisYear(genreOptions) : genreOptions,
      supportsGenre: takes('genre'),
      supportsSearch: takes('search'),
      supportsSkip: takes('skip'),
      requiredExtras: extras.filter(({ isRequired }) => isRequired).map(({ name }) => name),
    });
  }
  return [...rows.values()];
}

/** Replaces outdated ids in a stored list of rows, since an add-on's update may have changed its id. */
export const migrateRowIds = (ids: readonly string[], rows: readonly CatalogRow[]): string[] =>
  ids.map((id) => rows.find(({ earlierKeys }) => earlierKeys.includes(id))?.key ?? id);

/** Add-ons whose name is shown on their rows: none if there is only one, and never the public metadata add-on. */
export function catalogAddonLabelIds(rows: readonly { addonId: string }[]): Set<string> {
  const ids = new Set(rows.map(({ addonId }) => addonId));
  if (ids.size < 2) return new Set();
  for (const id of CINEMETA_ADDON_IDS) ids.delete(id);
  return ids;
}
