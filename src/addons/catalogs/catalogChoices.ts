import { message, t } from '#/i18n/messages';
import type { CatalogItem, CatalogRow } from '../addonTypes';

const TYPE_LABELS = new Map([
  ['movie', message('Movies')],
  ['series', message('TV Shows')],
  ['anime', message('Anime')],
  ['channel', message('Channels')],
  ['tv', message('Live TV')],
  ['radio', message('Radio')],
  ['book', message('Books')],
  ['music', message('Music')],
  ['other', message('Other')],
]);

export function catalogTypeLabel(type: string): string {
  const label = TYPE_LABELS.get(type.toLowerCase());
  if (label) return t(label);
  const name = type.trim();
  return name ? name.charAt(0).toUpperCase() + name.slice(1) : t('Other');
}

/** Films first, then series, then all other types. */
export function availableCatalogTypes(rows: readonly Pick<CatalogRow, 'type'>[]): string[] {
  const types = new Set(rows.map(({ type }) => type));
  const usual = ['movie', 'series'].filter((type) => types.delete(type));
  return [...usual, ...types];
}

interface DiscoverOption {
  key: string;
  label: string;
  addonId: string;
  addonName: string;
}

interface DiscoverGroup {
  addonId: string;
  addonName: string;
  options: DiscoverOption[];
}

/** English endings of row titles, which are redundant beside the type filter. */
const TYPE_ENDINGS = new Map([
  ['movie', ' movies'],
  ['series', ' tv shows'],
]);

function optionLabel({ title, type }: CatalogRow): string {
  const label = title.trim();
  const ending = TYPE_ENDINGS.get(type);
  return ending && label.toLowerCase().endsWith(ending) ? label.slice(0, -ending.length).trim() || label : label;
}

const buildDiscoverCatalogOptions = (rows: readonly CatalogRow[]): DiscoverOption[] =>
  rows.map((row) => ({ key: row.key, label: optionLabel(row), addonId: row.addonId, addonName: row.addonName }));

export function buildDiscoverCatalogGroups(rows: readonly CatalogRow[]): DiscoverGroup[] {
  const groups = new Map<string, DiscoverGroup>();
  for (const option of buildDiscoverCatalogOptions(rows)) {
    const { addonId, addonName } = option;
    const group = groups.get(addonId) ?? { addonId, addonName: addonName || t('Addon'), options: [] };
    group.options.push(option);
    groups.set(addonId, group);
  }
  return [...groups.values()];
}

/** Whether the "genres" are years. The screen then filters by year itself too, since add-ons match years loosely. */
export const isYearGenreCatalog = ({ genreOptions }: Pick<CatalogRow, 'genreOptions'>): boolean =>
  genreOptions.length > 0 && genreOptions.every((option) => /^\d{4}$/.test(option));

export const defaultGenreForCatalog = ({
  requiredExtras,
  genreOptions,
}: Pick<CatalogRow, 'requiredExtras' | 'genreOptions'>): string =>
  requiredExtras.includes('genre') ? (genreOptions[0] ?? '') : '';

type WithGenres = Pick<CatalogItem, 'genres' | 'genre'>;

/** Reads `genres` or the older `genre`. */
export function genresOf({ genres, genre }: WithGenres): string[] {
  const given: unknown = Array.isArray(genres) && genres.length > 0 ? genres : genre;
  if (!Array.isArray(given)) return [];
  return given.flatMap((name) => (typeof name === 'string' && name.trim() ? [name.trim()] : []));
}

/** The genres of the loaded titles, for catalogues that can't filter by genre. */
export function localGenreOptions(items: readonly WithGenres[]): string[] {
  const distinct = new Map<string, string>();
  for (const genre of items.flatMap(genresOf)) {
    const key = genre.toLowerCase();
    if (!distinct.has(key)) distinct.set(key, genre);
  }
  if (distinct.size < 2) return [];
  return [...distinct.values()].sort(new Intl.Collator(undefined, { sensitivity: 'base' }).compare);
}

export function matchesLocalGenre(item: WithGenres, genre: string): boolean {
  const wanted = genre.trim().toLowerCase();
  return !wanted || genresOf(item).some((own) => own.toLowerCase() === wanted);
}
