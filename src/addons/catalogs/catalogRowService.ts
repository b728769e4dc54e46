import { type ProfileService, profileService } from '#/account/profileService';
import { systemClock, withinBudget } from '#/core/clock';
import { type AddonService, addonService, isSendingCatalog } from '../addonService';
import type { CatalogItem, CatalogRow, InstalledAddon } from '../addonTypes';
import { createHintedCache, type Loaded } from '../hintedCache';
import { cachePolicy } from '../protocol/addonProtocolHelpers';
import { buildAddonCatalogEntries } from '../protocol/catalogRequest';
import { type CatalogService, catalogService } from '../titles/catalogService';
import { isKidSafeMeta, kidGenresOf, saysItsGenres } from '../titles/kidSafe';
import { isBroadcastType, isMovieOrSeriesType } from '../titles/titleTypes';
import { genresOf } from './catalogChoices';
import { type CatalogPage, type CatalogPosition, NOTHING_READ, readCatalogOn } from './catalogPaging';
import { buildCatalogRows, type CatalogExtraValues } from './catalogRows';
import { mapWithConcurrency } from './mapWithConcurrency';
import { rankSearchResults } from './searchRanking';

const ROWS_AT_A_TIME = 6;
const DEFAULT_TTL = 600;
const SEARCH_POLICY = { ttl: 300, staleRevalidate: 0, staleError: 0 };
const NOT_KEPT = { ...SEARCH_POLICY, ttl: 0 };
const LOOK_UPS_AT_A_TIME = 6;
/** What is not looked up by then stays out of a kid's list. */
const LOOK_UPS_END_AFTER_MS = 10_000;

const rowsOf = (addons: readonly InstalledAddon[], allowed: readonly string[]): CatalogRow[] =>
  buildCatalogRows(buildAddonCatalogEntries(addons), allowed);

export const buildHomeCatalogRows = (addons: readonly InstalledAddon[]) => rowsOf(addons, ['skip']);
export const buildBrowseCatalogRows = (addons: readonly InstalledAddon[]) => rowsOf(addons, ['skip', 'genre']);
export const buildSearchCatalogRows = (addons: readonly InstalledAddon[]) =>
  rowsOf(addons, ['skip', 'search']).filter(({ supportsSearch }) => supportsSearch);

interface PageOptions {
  /** The `next` of the page before. */
  from?: CatalogPosition | undefined;
  genre?: string | undefined;
}

/** Told of a row after every page, and with `isDone` once its beginning is complete. */
type OnRow = (rowKey: string, read: CatalogPage, isDone: boolean) => void;

/** What of a list is for whoever watches. */
interface Fitting {
  items: CatalogItem[];
  /** Of some titles it could not be found out. */
  isUnsure: boolean;
}

interface CatalogRowServices {
  addons: Pick<AddonService, 'fetchCatalogResponse' | 'fetchCatalog' | 'getActiveAddons'>;
  profiles: Pick<ProfileService, 'getActiveProfileIsKid'>;
  titles: Pick<CatalogService, 'findKidBlockOnce'>;
  /** Whether a part of a catalogue has just come from the add-on at this address. */
  isSendingCatalog(baseUrl: string): boolean;
}

/** Nothing was found, and not every add-on has answered. */
export class UnansweredSearchError extends Error {
  override name = 'UnansweredSearchError';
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
 * Fills catalogue rows, and searches all catalogues at once. What is loaded for a kid is filtered and kept apart; who is
 * watching counts as of the moment of asking, so that an answer which comes after a change of profile is still right.
 */
export function createCatalogRowService({ addons, profiles, titles, isSendingCatalog }: CatalogRowServices) {
  const pages = createHintedCache<CatalogPage>();
  const searches = createHintedCache<CatalogItem[]>();

  const audience = (isKid: boolean) => (isKid ? 'kids' : 'all');

  /** A title of which the list tells too little is looked up, as in all other lists of a kid. */
  async function forAudience(items: CatalogItem[], isKid: boolean): Promise<Fitting> {
    if (!isKid) return { items, isUnsure: false };
    const safe = items.filter(isKidSafeMeta);
    const isClear = (item: CatalogItem) => isBroadcastType(item.type) || saysItsGenres(item);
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

  async function loadPage(row: CatalogRow, { from, genre }: PageOptions, isKid: boolean): Promise<Loaded<CatalogPage>> {
    const { baseUrl, type, catalogId } = row;
    const kidGenres = isKid && !genre ? kidGenresOf(row) : null;
    if (kidGenres?.length === 0) return { value: NOTHING_READ, policy: NOT_KEPT };
    const ask = (extras: CatalogExtraValues) => addons.fetchCatalogResponse(baseUrl, type, catalogId, extras);
    const lists = kidGenres
      ? kidGenres.map((kidGenre) => async (skip: number) => {
          const response = await ask({ genre: kidGenre, ...(skip > 0 && { skip }) });
          const items = response.items.map((item) =>
            genresOf(item).length > 0 ? item : { ...item, genres: [kidGenre] },
          );
          return { ...response, items };
        })
      : [(skip: number) => ask({ genre, skip })];
    const positions = from ?? lists.map(() => 0);
    const read = await Promise.all(
      lists.flatMap((list, place) => {
        const skip = positions[place] ?? null;
        return skip === null ? [] : [list(skip).then((result) => ({ place, skip, answer: result }))];
      }),
    );
    const results = read.map(({ answer: result }) => result);
    const next = lists.map((_, place) => {
      const list = read.find((one) => one.place === place);
      return list && list.answer.items.length > 0 ? list.skip + list.answer.items.length : null;
    });
    const policies = results.map(({ hints }) => cachePolicy(hints, DEFAULT_TTL));
    const shortest = policies.reduce((best, policy) => (policy.ttl < best.ttl ? policy : best));
    const items = withType(
      results.flatMap((result) => result.items),
      type,
    );
    const fitting = await forAudience(uniqueById(items), isKid);
    const value = {
      items: fitting.items,
      readIds: new Set(items.map(({ id }) => id)),
      next: next.every((position) => position === null) ? null : next,
    };
    return { value, policy: fitting.isUnsure ? NOT_KEPT : shortest };
  }

  async function readPage(row: CatalogRow, { from, genre }: PageOptions, isKid: boolean): Promise<CatalogPage> {
    const wanted = genre?.trim() || undefined;
    // An add-on that was set up anew has another address, and other titles.
    const key = [row.key, row.baseUrl, wanted ?? '', from?.join() ?? '', audience(isKid)].join('|');
    return (await pages.get(key, () => loadPage(row, { genre: wanted, from }, isKid))) ?? NOTHING_READ;
  }

  const fetchCatalogPage = (row: CatalogRow, options: PageOptions = {}): Promise<CatalogPage> =>
    readPage(row, options, profiles.getActiveProfileIsKid());

  /** What stands in the row on Home at first. Only a kid's row goes on from there: it may hold very little. */
  async function readRowStart(row: CatalogRow, onRow: OnRow, whenSeen: () => Promise<void>): Promise<void> {
    const isKid = profiles.getActiveProfileIsKid();
    if (!isKid) return onRow(row.key, { ...(await readPage(row, {}, isKid)), next: null }, true);
    let start = NOTHING_READ;
    try {
      const reading = readCatalogOn(start, (from) => readPage(row, { from }, isKid), { whenSeen });
      for await (const { read } of reading) {
        start = read;
        onRow(row.key, start, false);
      }
    } catch (error) {
      // What there is stands without the rest.
      if (start === NOTHING_READ) throw error;
    }
    onRow(row.key, start, true);
  }

  async function search(
    query: string,
    rows: readonly CatalogRow[],
    isKid: boolean,
    onPartial: ((items: CatalogItem[]) => void) | undefined,
  ): Promise<Loaded<CatalogItem[]>> {
    // An anime is found by its Japanese name and listed by the English one, or the other way round.
    const dropUnmatched = rows.map(({ type }) => !isMovieOrSeriesType(type) && type !== 'anime');
    const lists: CatalogItem[][] = rows.map(() => []);
    const ranked = () => rankSearchResults(query, lists, dropUnmatched);
    let answered = 0;
    await Promise.all(
      rows.map(async ({ baseUrl, type, catalogId }, place) => {
        try {
          const items = await addons.fetchCatalog(baseUrl, type, catalogId, { search: query });
          const fitting = await forAudience(withType(items, type), isKid);
          if (!fitting.isUnsure) answered += 1;
          lists[place] = fitting.items;
          if (items.length > 0) onPartial?.(ranked());
        } catch {
          // The others' hits stand without it; the protocol client has logged the failure.
        }
      }),
    );
    const found = ranked();
    if (found.length === 0 && answered < rows.length) throw new UnansweredSearchError(answered > 0);
    // What an add-on could not tell now, the same search may find the next time.
    return { value: found, policy: answered === rows.length ? SEARCH_POLICY : NOT_KEPT };
  }

  return {
    /** One page. Fails when the add-on does, unless an earlier answer may still stand in. */
    fetchCatalogPage,

    /** The beginning of every row, told as each comes in. `whenSeen` holds back what may wait. */
    fetchCatalogRowsProgressive: (
      rows: readonly CatalogRow[],
      onRow: OnRow,
      whenSeen: () => Promise<void>,
    ): Promise<{ failed: number }> =>
      mapWithConcurrency(rows, ROWS_AT_A_TIME, (row) => readRowStart(row, onRow, whenSeen), {
        ownerOf: ({ baseUrl }) => baseUrl,
        isSending: isSendingCatalog,
        whenSeen,
      }),

    /** `onPartial` gets the ranked hits so far, after each catalogue that has any. Fails when those who answer find nothing and others keep silent. */
    async searchCatalogs(
      query: string,
      type?: string | null,
      onPartial?: (items: CatalogItem[]) => void,
    ): Promise<CatalogItem[]> {
      const wanted = query.trim();
      if (!wanted) return [];
      const rows = buildSearchCatalogRows(addons.getActiveAddons()).filter((row) => !type || row.type === type);
      if (rows.length === 0) return [];
      const isKid = profiles.getActiveProfileIsKid();
      // With another add-on, or one that was set up anew, the same words may find more.
      const key = [wanted, type ?? '', audience(isKid), ...rows.flatMap((row) => [row.key, row.baseUrl])].join('|');
      return (await searches.get(key, () => search(wanted, rows, isKid, onPartial))) ?? [];
    },

    /** For a refresh: everything is asked anew. */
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
  isSendingCatalog,
});

export const { fetchCatalogPage, fetchCatalogRowsProgressive, searchCatalogs, clearCatalogCache } = catalogRowService;
