import type { CatalogItem, CatalogRow } from '../addonTypes';

const STOP_WORDS = ['movies', 'movie', 'films', 'film', 'series', 'shows', 'show', 'tv', 'anime'];

/** What "Popular Movies" and "Popular TV Shows" have in common. */
function catalogTitleKey(title: string): string {
  const words = title.toLowerCase().split(/[^a-z\d+]+/);
  return words.filter((word) => word && !STOP_WORDS.includes(word)).join(' ');
}

/** The row that takes a row's place when the user goes on to another type. */
export function carryCatalogToType(
  rows: readonly CatalogRow[],
  current: CatalogRow | null | undefined,
  type: string,
): CatalogRow | undefined {
  const candidates = rows.filter((row) => row.type === type);
  if (!current) return candidates[0];
  const own = candidates.filter(({ addonId }) => addonId === current.addonId);
  const key = catalogTitleKey(current.title);
  return (
    own.find(({ catalogId }) => catalogId === current.catalogId) ??
    (key ? own.find(({ title }) => catalogTitleKey(title) === key) : undefined) ??
    own[0] ??
    candidates[0]
  );
}

export const carryGenre = (row: Pick<CatalogRow, 'genreOptions'> | null | undefined, genre: string): string =>
  row?.genreOptions.includes(genre) ? genre : '';

const catalogItemKey = ({ type, id }: Pick<CatalogItem, 'type' | 'id'>): string => `${type ?? ''}-${id}`;

/** The very same list when the page brings nothing new: there are no more pages then. */
export function mergeCatalogPage(items: CatalogItem[], page: readonly CatalogItem[]) {
  const seen = new Set(items.map(catalogItemKey));
  const kept = page.filter((item) => {
    const key = catalogItemKey(item);
    if (!item.id || seen.has(key)) return false;
    seen.add(key);
    return true;
  });
  return { items: kept.length > 0 ? [...items, ...kept] : items, added: kept.length };
}

/** Whether a title may be from a year. One that doesn't say when it came out may be from any. */
export function matchesCatalogYear(releaseInfo: string | null | undefined, year: string | number): boolean {
  const wanted = Number(year);
  const release = (releaseInfo ?? '').trim();
  const [first, last] = (release.match(/\d{4}/g) ?? []).map(Number);
  if (!Number.isInteger(wanted) || first === undefined) return true;
  if (!/[-\u2013\u2014]/.test(release)) return wanted === first;
  return wanted >= first && wanted <= (last ?? new Date().getFullYear());
}
