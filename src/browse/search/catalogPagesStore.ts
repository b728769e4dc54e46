import { createStore } from 'zustand/vanilla';
import type { CatalogItem, CatalogRow } from '#/addons/addonTypes';
import { matchesLocalGenre } from '#/addons/catalogs/catalogChoices';
import {
  type CatalogPosition,
  EMPTY_CATALOG_PAGE,
  loadMoreCatalogPages,
  matchesCatalogYear,
} from '#/addons/catalogs/catalogPaging';
import type { CatalogRowService } from '#/addons/catalogs/catalogRowService';
import { createLatestRun } from '#/core/latestRun';
import { type PosterShape, rowCardShape } from '#/ui/layout/cardShape';

interface PagesRequest {
  row: CatalogRow;
  genre: string;
  year: string;
}

interface CatalogPages {
  items: CatalogItem[];
  shape: PosterShape;
  loading: 'first' | 'more' | null;
  hasMore: boolean;
  hasFailed: boolean;
  /** The `localGenre` for which loading stopped early, after several pages with few matches. Null if it didn't stop. */
  stoppedForGenre: string | null;
}

const LOADING = { hasMore: true, hasFailed: false, stoppedForGenre: null };

/** Loads the pages of one catalogue. After a switch to another one, pending responses are ignored. */
export function createCatalogPagesStore(
  fetchPage: CatalogRowService['fetchCatalogPage'],
  whenVisible: () => Promise<void>,
) {
  const store = createStore<CatalogPages>(() => ({
    items: [],
    shape: 'poster',
    loading: 'first',
    ...LOADING,
  }));
  const runs = createLatestRun();
  let shown: PagesRequest | null = null;
  /** Everything read so far. Includes the ids of titles that aren't shown, to notice when a page has nothing new. */
  let read = EMPTY_CATALOG_PAGE;

  async function load({ row, genre, year }: PagesRequest, localGenre: string): Promise<void> {
    const isCurrent = runs.begin();
    const fetchFitting = async (from: CatalogPosition | undefined) => {
      const page = await fetchPage(row, { from, genre: genre || undefined });
      return year ? { ...page, items: page.items.filter((item) => matchesCatalogYear(item.releaseInfo, year)) } : page;
    };
    const isWanted = (item: CatalogItem) => matchesLocalGenre(item, localGenre);
    store.setState({ items: read.items, loading: read.items.length > 0 ? 'more' : 'first', ...LOADING });
    try {
      for await (const { read: soFar, hasStoppedEarly } of loadMoreCatalogPages(read, fetchFitting, {
        whenVisible,
        isWanted,
      })) {
        if (!isCurrent()) return;
        read = soFar;
        const { items, next } = read;
        store.setState((before) => ({
          items,
          hasMore: next !== null,
          stoppedForGenre: hasStoppedEarly ? localGenre : null,
          ...(items.length > 0 && { loading: 'more' }),
          ...(before.items.length === 0 && { shape: rowCardShape(items) }),
        }));
      }
      store.setState({ loading: null });
    } catch (error) {
      // Logs only the name, since the message may contain the add-on's URL.
      console.warn('[Discovery] Failed:', (error as Error | null)?.name);
      if (isCurrent()) store.setState({ loading: null, hasFailed: true });
    }
  }

  return {
    store,
    async show(request: PagesRequest | null): Promise<void> {
      shown = request;
      read = EMPTY_CATALOG_PAGE;
      if (request) return load(request, '');
      runs.end();
      store.setState({ ...LOADING, items: [], loading: null, hasMore: false });
    },
    /** `localGenre` is the chosen local filter, if any. */
    async loadMore(localGenre = ''): Promise<void> {
      const { loading, hasMore } = store.getState();
      if (shown && !loading && hasMore) await load(shown, localGenre);
    },
    end: runs.end,
  };
}
