import { type ProfileService, profileService } from '#/account/profileService';
import { systemClock, withinBudget } from '#/core/clock';
import { mapWithConcurrency } from '#/core/mapWithConcurrency';
import { type Cacheable, createAddonCache } from '../addonCache';
import { type AddonService, addonService, isReceivingCatalog } from '../addonService';
import type { CatalogItem, CatalogRow, InstalledAddon } from '../addonTypes';
import { cachePolicy } from '../protocol/addonProtocolHelpers';
import { buildAddonCatalogEntries } from '../protocol/catalogRequest';
import { type CatalogService, catalogService } from '../titles/catalogService';
import { hasKidSafeNames, hasKnownGenres, isKidSafeMeta, kidGenresOf } from '../titles/kidSafe';
import { isBroadcastType, isMovieOrSeriesType } from '../titles/titleTypes';
import { genresOf } from './catalogChoices';
import { type CatalogPage, type CatalogPosition, EMPTY_CATALOG_PAGE, loadMoreCatalogPages } from './catalogPaging';
import { buildCatalogRows, type CatalogExtraValues } from './catalogRows';
import { scheduleRows } from './rowScheduler';
import { imdbIdOf, imdbKey, rankSearchResults } from './searchRanking';

const DEFAULT_TTL = 600;
const SEARCH_POLICY = { ttl: 300, staleRevalidate: 0, staleError: 0 };
const NOT_KEPT = { ttl: 0, staleRevalidate: 0, staleError: 0 };
const LOOK_UPS_AT_A_TIME = 6;
/** On a kid's profile, titles are left out if it takes longer to look up whether they are suitable. */
const LOOK_UPS_END_AFTER_MS = 10_000;

const rowsOf = (addons: readonly InstalledAddon[], allowed: readonly string[]): CatalogRow[] =>
  buildCatalogRows(buildAddonCatalogEntries(addons), allowed);

export const buildHomeCatalogRows = (addons: readonly InstalledAddon[], isKid = false) =>
  rowsOf(addons, ['skip']).filter((row) => !isKid || hasKidSafeNames(row));
export const buildBrowseCatalogRows = (addons: readonly InstalledAddon[]) => rowsOf(addons, ['skip', 'genre']);
export const buildSearchCatalogRows = (addons: readonly InstalledAddon[]) =>
  rowsOf(addons, ['skip', 'search']).filter(({ supportsSearch }) => supportsSearch);

interface PageOptions {
  /** The `next` of the previous page. */
  from?: CatalogPosition;
  genre?: string;
}

/** Called after every page of a row, and finally with `isDone`. */
type OnRow = (rowKey: string, read: CatalogPage, isDone: boolean) => void;

/** The titles that the active profile may see. */
interface AllowedTitles {
  items: CatalogItem[];
  /** Whether titles were left out only because their look-up failed or took too long. */
  isUnsure: boolean;
}

interface CatalogRowServices {
  addons: Pick<AddonService, 'fetchCatalogResponse' | 'fetchCatalog' | 'getActiveAddons'>;
  profiles: Pick<ProfileService, 'getActiveProfileIsKid'>;
  titles: Pick<CatalogService, 'findKidBlockOnce'>;
  /** Whether a response from this add-on is arriving right now. */
  isReceivingCatalog(baseUrl: string): boolean;
}

/** Thrown if a search has no results and some add-ons failed. */
export class IncompleteSearchError extends Error {
  override name = 'IncompleteSearchError';
  constructor(readonly hasAnswers: boolean) {
    super(`${hasAnswers ? 'Not every' : 'No'} add-on answered the search`);
  }
}

const withType = (items: readonly CatalogItem[], type: string): CatalogItem[] =>
  items.map((item) => (item.type ? item : { ...item, type }));

function uniqueById(items: readonly CatalogItem[]): CatalogItem[] {
  const seen = new Set<string>();
  return items.filter(({ id }) => {
    if (!id || seen.has(id)) return false;
    seen.add(id);
    return true;
  });
}

/**
 * Loads catalogue rows and searches all catalogues. Results for kids are filtered and cached separately. The profile is
 * read when a request starts, so a profile change during the request does no harm.
 */
export function createCatalogRowService({ addons, profiles, titles, isReceivingCatalog }: CatalogRowServices) {
  const pages = createAddonCache<CatalogPage>();
  const searches = createAddonCache<CatalogItem[]>();

  const audience = (isKid: boolean) => (isKid ? 'kids' : 'all');

  /** For a kid, looks up titles whose genres are missing or unknown, and leaves out those that aren't suitable. */
  async function forAudience(items: CatalogItem[], isKid: boolean): Promise<AllowedTitles> {
    if (!isKid) return { items, isUnsure: false };
    const safe = items.filter(isKidSafeMeta);
    const isClear = (item: CatalogItem) => isBroadcastType(item.type) || hasKnownGenres(item);
    const allowed = new Set(safe.filter(isClear));
    let isUnsure = false;
    let isOver = false;
    const unclear = safe.filter((item) => !allowed.has(item));
    const lookUps = mapWithConcurrency(unclear, LOOK_UPS_AT_A_TIME, async (item) => {
      if (isOver) return;
      const isBlocked = await titles.findKidBlockOnce(item.type ?? '', item.id);
      if (isBlocked === false) allowed.add(item);
      if (isBlocked === undefined) isUnsure = true;
    });
    isOver = (await withinBudget(lookUps, LOOK_UPS_END_AFTER_MS, systemClock)) === null;
    return { items: safe.filter((item) => allowed.has(item)), isUnsure: isUnsure || isOver };
  }

  async function loadPage(
    row: CatalogRow,
    { from, genre }: PageOptions,
    isKid: boolean,
  ): Promise<Cacheable<CatalogPage>> {
    const { baseUrl, type, catalogId } = row;
    const kidGenres = isKid && !genre ? kidGenresOf(row) : null;
    if (kidGenres?.length === 0) return { value: EMPTY_CATALOG_PAGE, policy: NOT_KEPT };
    const requestPage = (extras: CatalogExtraValues) => addons.fetchCatalogResponse(baseUrl, type, catalogId, extras);
    const lists = kidGenres
      ? kidGenres.map((kidGenre) => async (skip: number) => {
          const response = await requestPage({ genre: kidGenre, skip });
          const items = response.items.map((item) =>
            genresOf(item).length > 0 ? item : { ...item, genres: [kidGenre] },
          );
          return { ...response, items };
        })
      : [(skip: number) => requestPage({ genre, skip })];
    const positions = from ?? lists.map(() => 0);
    const read = await Promise.all(
      lists.flatMap((list, index) => {
        const skip = positions[index] ?? null;
        return skip === null ? [] : [list(skip).then((response) => ({ index, skip, response }))];
      }),
    );
    const responses = read.map(({ response }) => response);
    const next = lists.map((_, index) => {
      const list = read.find((one) => one.index === index);
      return list && list.response.items.length > 0 ? list.skip + list.response.items.length : null;
    });
    const policies = responses.map(({ hints }) => cachePolicy(hints, DEFAULT_TTL));
    const shortest = policies.reduce((best, policy) => (policy.ttl < best.ttl ? policy : best));
    const items = withType(
      responses.flatMap((response) => response.items),
      type,
    );
    const allowed = await forAudience(uniqueById(items), isKid);
    const value = {
      items: allowed.items,
      readIds: new Set(items.map(({ id }) => id)),
      next: next.every((position) => position === null) ? null : next,
    };
    // An empty catalogue isn't cached, since its add-on may be waking up.
    const isEmpty = !from && items.length === 0;
    return { value, policy: allowed.isUnsure || isEmpty ? NOT_KEPT : shortest };
  }

  async function readPage(row: CatalogRow, { from, genre }: PageOptions, isKid: boolean): Promise<CatalogPage> {
    const wanted = genre?.trim() || undefined;
    // The key includes `baseUrl`, since reconfiguring an add-on changes it, and possibly the titles.
    const key = [row.key, row.baseUrl, wanted ?? '', from?.join() ?? '', audience(isKid)].join('|');
    return (await pages.get(key, () => loadPage(row, { genre: wanted, from }, isKid))) ?? EMPTY_CATALOG_PAGE;
  }

  const fetchCatalogPage = (row: CatalogRow, options: PageOptions = {}): Promise<CatalogPage> =>
    readPage(row, options, profiles.getActiveProfileIsKid());

  /** Loads a row's first page. A kid's row loads more, since filtering may leave only a few titles. */
  async function readRowStart(row: CatalogRow, onRow: OnRow, whenVisible: () => Promise<void>): Promise<void> {
    const isKid = profiles.getActiveProfileIsKid();
    if (!isKid) return onRow(row.key, { ...(await readPage(row, {}, isKid)), next: null }, true);
    let start = EMPTY_CATALOG_PAGE;
    try {
      const reading = loadMoreCatalogPages(start, (from) => readPage(row, { from }, isKid), { whenVisible });
      for await (const { read } of reading) {
        start = read;
        onRow(row.key, start, false);
      }
    } catch (error) {
      // If a later page fails, the row shows the pages before it.
      if (start === EMPTY_CATALOG_PAGE) throw error;
    }
    onRow(row.key, start, true);
  }

  async function search(
    query: string,
    wantedType: string | null | undefined,
    rows: readonly CatalogRow[],
    isKid: boolean,
    onPartial: ((items: CatalogItem[]) => void) | undefined,
  ): Promise<Cacheable<CatalogItem[]>> {
    const lists: CatalogItem[][] = rows.map(() => []);
    const isChannelList = rows.map(({ type }) => !isMovieOrSeriesType(type) && type !== 'anime');
    /** Whether the catalogue also lists other types than the wanted one. */
    const isMixed = rows.map(({ type }) => !!wantedType && type !== wantedType);
    /**
     * Leaves out an anime that another catalogue lists under its IMDb id, since more add-ons know that id.
     *
     * Unmatched anime are kept, since a search by the Japanese name may return the English one, or vice versa. But among
     * films or series, they would hide what an actor's name finds. So without `keepsAnime`, they have to share their
     * IMDb id with one of the others.
     */
    function ranked(keepsAnime = false): CatalogItem[] {
      const others = lists.flatMap((items, index) => (isMixed[index] ? [] : items));
      const listed = new Set(others.map((item) => imdbKey(item)));
      const listedIds = new Set(others.map(imdbIdOf));
      const isNew = (item: CatalogItem) => !listed.has(imdbKey(item) ?? '');
      const merged = lists.map((items, index) => (isMixed[index] ? items.filter(isNew) : items));
      const isRelated = (item: CatalogItem) => listedIds.has(imdbIdOf(item) ?? '');
      return rankSearchResults(
        query,
        merged,
        (item, index) => isChannelList[index]! || (isMixed[index]! && !keepsAnime && !isRelated(item)),
      );
    }
    const results = () => {
      const matched = ranked();
      return matched.length > 0 ? matched : ranked(true);
    };
    let answered = 0;
    await Promise.all(
      rows.map(async ({ baseUrl, type, catalogId }, index) => {
        try {
          const response = await addons.fetchCatalog(baseUrl, type, catalogId, { search: query });
          const items = withType(response, type).filter((item) => !isMixed[index] || item.type === wantedType);
          const allowed = await forAudience(items, isKid);
          if (!allowed.isUnsure) answered += 1;
          lists[index] = allowed.items;
          if (items.length > 0) onPartial?.(results());
        } catch {
          // The other catalogues' results still count. The failure is logged already.
        }
      }),
    );
    const value = results();
    if (value.length === 0 && answered < rows.length) throw new IncompleteSearchError(answered > 0);
    // Incomplete results aren't cached.
    return { value, policy: answered === rows.length ? SEARCH_POLICY : NOT_KEPT };
  }

  return {
    /** Throws if the add-on fails, unless a stale page may still be served. */
    fetchCatalogPage,

    /**
     * Loads the beginning of every row. `whenVisible` resolves when the screen is visible. Further pages wait for it,
     * and on a slow network further rows do too.
     */
    fetchCatalogRowsProgressive: (
      rows: readonly CatalogRow[],
      onRow: OnRow,
      whenVisible: () => Promise<void>,
    ): Promise<{ failed: number }> =>
      scheduleRows(rows, (row) => readRowStart(row, onRow, whenVisible), isReceivingCatalog, whenVisible),

    /**
     * Calls `onPartial` with the ranked results so far after each catalogue that has any. Throws
     * `IncompleteSearchError` if nothing was found and some add-ons failed.
     */
    async searchCatalogs(
      query: string,
      type?: string | null,
      onPartial?: (items: CatalogItem[]) => void,
    ): Promise<CatalogItem[]> {
      const wanted = query.trim();
      if (!wanted) return [];
      // Anime catalogues list both films and series.
      const rows = buildSearchCatalogRows(addons.getActiveAddons()).filter(
        (row) => !type || row.type === type || row.type === 'anime',
      );
      if (rows.length === 0) return [];
      const isKid = profiles.getActiveProfileIsKid();
      // The key includes all rows, since installing or reconfiguring an add-on may change the results.
      const key = [wanted, type ?? '', audience(isKid), ...rows.flatMap((row) => [row.key, row.baseUrl])].join('|');
      return (await searches.get(key, () => search(wanted, type, rows, isKid, onPartial))) ?? [];
    },

    clearCatalogCache(): void {
      pages.clear();
      searches.clear();
    },
  };
}

export type CatalogRowService = ReturnType<typeof createCatalogRowService>;

export const catalogRowService = createCatalogRowService({
  addons: addonService,
  profiles: profileService,
  titles: catalogService,
  isReceivingCatalog,
});

export const { fetchCatalogPage, fetchCatalogRowsProgressive, searchCatalogs, clearCatalogCache } = catalogRowService;
