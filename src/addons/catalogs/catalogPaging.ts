import type { CatalogItem, CatalogRow } from '../addonTypes';

const STOP_WORDS = ['movies', 'movie', 'films', 'film', 'series', 'shows', 'show', 'tv', 'anime'];

/** Returns "popular" for both "Popular Movies" and "Popular TV Shows", to find the same row for another type. */
function catalogTitleKey(title: string): string {
  const words = title.toLowerCase().split(/[^a-z\d+]+/);
  return words.filter((word) => word && !STOP_WORDS.includes(word)).join(' ');
}

/** The row to show when the user switches to another type: the one most similar to the current row. */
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

/** Returns the same `items` array if the page has no new titles. */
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

/**
 * How many titles were read of each list that makes up a row, or null after the list's end. A kid's row can have
 * several lists, one for each genre.
 */
export type CatalogPosition = readonly (number | null)[];

/** A page of a catalogue, or all pages read so far. */
export interface CatalogPage {
  items: CatalogItem[];
  /** Ids of all titles read, including those that the profile may not see. */
  readIds: ReadonlySet<string>;
  /** Where the next page begins; null after the last one. */
  next: CatalogPosition | null;
}

export const EMPTY_CATALOG_PAGE: CatalogPage = { items: [], readIds: new Set(), next: null };

/** A page without new titles is the last one: add-ons without paging send the first page again. */
function joinCatalogPages(read: CatalogPage, page: CatalogPage): CatalogPage {
  const isNew = [...page.readIds].some((id) => !read.readIds.has(id));
  return {
    items: mergeCatalogPage(read.items, page.items).items,
    readIds: new Set([...read.readIds, ...page.readIds]),
    next: isNew ? page.next : null,
  };
}

/** Enough new titles to fill a row, or most of a phone's screen. */
const ENOUGH_TITLES = 12;
const MAX_PAGES = 5;

interface CatalogReading {
  read: CatalogPage;
  /** Stopped at `MAX_PAGES`, though the catalogue has more pages. */
  hasStoppedEarly: boolean;
}

interface ReadingOptions {
  /** Resolves when the screen is visible. Every page but the first waits for it. */
  whenVisible: () => Promise<void>;
  /** Only these titles count towards `ENOUGH_TITLES`. */
  isWanted?: (item: CatalogItem) => boolean;
}

/**
 * Loads the pages after `soFar`, and yields after each one. Stops at the catalogue's end, after `ENOUGH_TITLES` new
 * titles, or after `MAX_PAGES`, since an endless catalogue may have no wanted title.
 */
export async function* loadMoreCatalogPages(
  soFar: CatalogPage,
  fetchPage: (from: CatalogPosition | undefined) => Promise<CatalogPage>,
  { whenVisible, isWanted = () => true }: ReadingOptions,
): AsyncGenerator<CatalogReading, void> {
  const count = ({ items }: CatalogPage) => items.filter(isWanted).length;
  const enough = count(soFar) + ENOUGH_TITLES;
  let read = soFar;
  for (let pages = 1; pages <= MAX_PAGES; pages++) {
    if (read.next) await whenVisible();
    read = joinCatalogPages(read, await fetchPage(read.next ?? undefined));
    const hasMore = read.next !== null && count(read) < enough;
    yield { read, hasStoppedEarly: hasMore && pages === MAX_PAGES };
    if (!hasMore) return;
  }
}

/** Titles without a release year match any year. */
export function matchesCatalogYear(
  releaseInfo: string | null | undefined,
  year: string | number,
  thisYear = new Date().getFullYear(),
): boolean {
  const wanted = Number(year);
  const release = (releaseInfo ?? '').trim();
  const [first, last] = (release.match(/\d{4}/g) ?? []).map(Number);
  if (!Number.isInteger(wanted) || first === undefined) return true;
  if (!/[-\u2013\u2014]/.test(release)) return wanted === first;
  return wanted >= first && wanted <= (last ?? thisYear);
}
