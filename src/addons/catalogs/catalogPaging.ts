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

/** For a kid several lists stand for one row: how many titles of each were read. Null for one that has no more. */
export type CatalogPosition = readonly (number | null)[];

/** A page of a catalogue, or all that was read of it so far. */
export interface CatalogPage {
  items: CatalogItem[];
  /** Of all titles that were read, whether they are for this audience or not. */
  readIds: ReadonlySet<string>;
  /** Where the next page begins; null after the last one. */
  next: CatalogPosition | null;
}

export const NOTHING_READ: CatalogPage = { items: [], readIds: new Set(), next: null };

/** An add-on that knows no pages sends the first one again: that is the end. */
function joinCatalogPages(read: CatalogPage, page: CatalogPage): CatalogPage {
  const isNew = [...page.readIds].some((id) => !read.readIds.has(id));
  return {
    items: mergeCatalogPage(read.items, page.items).items,
    readIds: new Set([...read.readIds, ...page.readIds]),
    next: isNew ? page.next : null,
  };
}

/** With so many new titles a row is full, and so is most of a phone's screen. */
const ENOUGH_TITLES = 12;
const MOST_PAGES = 5;

interface CatalogReading {
  read: CatalogPage;
  /** It has given up for now: hardly anything on these pages fits, though there are more. */
  isResting: boolean;
}

interface ReadingOptions {
  /** All but the catalogue's first page waits for this. */
  whenSeen: () => Promise<void>;
  /** Only these titles count. */
  isWanted?: (item: CatalogItem) => boolean;
}

/**
 * Goes on from what is known, and tells after every page how far it has come. It ends with the catalogue or with
 * enough new titles, but at the latest after a few pages: a catalogue without an end may hold nothing that fits.
 */
export async function* readCatalogOn(
  soFar: CatalogPage,
  fetchPage: (from: CatalogPosition | undefined) => Promise<CatalogPage>,
  { whenSeen, isWanted = () => true }: ReadingOptions,
): AsyncGenerator<CatalogReading, void> {
  const count = ({ items }: CatalogPage) => items.filter(isWanted).length;
  const enough = count(soFar) + ENOUGH_TITLES;
  let read = soFar;
  for (let pages = 1; pages <= MOST_PAGES; pages++) {
    if (read.next) await whenSeen();
    read = joinCatalogPages(read, await fetchPage(read.next ?? undefined));
    const goesOn = read.next !== null && count(read) < enough;
    yield { read, isResting: goesOn && pages === MOST_PAGES };
    if (!goesOn) return;
  }
}

/** Whether a title may be from a year. One that doesn't say when it came out may be from any. */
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
