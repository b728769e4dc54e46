import { createStore } from 'zustand/vanilla';
import type { CatalogItem, CatalogRow } from '#/addons/addonTypes';
import { joinCatalogPages, matchesCatalogYear, NOTHING_READ } from '#/addons/catalogs/catalogPaging';
import type { CatalogRowService } from '#/addons/catalogs/catalogRowService';
import { createNewestRun } from '#/core/newestRun';
import { type PosterShape, rowCardShape } from '#/ui/layout/cardShape';

interface PagesRequest {
  row: CatalogRow;
  genre: string;
  year: string;
}

interface CatalogPages {
  items: CatalogItem[];
  /** The first page decides it. */
  shape: PosterShape;
  loading: 'first' | 'more' | null;
  hasMore: boolean;
  /** The add-on did not answer the last request. */
  hasFailed: boolean;
}

/** The pages of one catalogue. Showing another one starts at once, and what was still on its way is dropped. */
export function createCatalogPagesStore(fetchPage: CatalogRowService['fetchCatalogPage']) {
  const store = createStore<CatalogPages>(() => ({
    ...{ items: [], shape: 'poster', loading: 'first', hasMore: true, hasFailed: false },
  }));
  const runs = createNewestRun();
  let shown: PagesRequest | null = null;
  /** The catalogue is read further than what is kept of it. */
  let read = NOTHING_READ;

  /** Reads on until something is kept: a page of titles that are all left out is no end. */
  async function load({ row, genre, year }: PagesRequest, loading: 'first' | 'more'): Promise<void> {
    const isCurrent = runs.begin();
    if (loading === 'first') read = NOTHING_READ;
    const { items: loaded } = read;
    store.setState({ items: loaded, loading, hasMore: true, hasFailed: false });
    try {
      do {
        const page = await fetchPage(row, { from: read.next ?? undefined, genre: genre || undefined });
        if (!isCurrent()) return;
        const items = year ? page.items.filter(({ releaseInfo }) => matchesCatalogYear(releaseInfo, year)) : page.items;
        read = joinCatalogPages(read, { ...page, items });
        store.setState({
          items: read.items,
          hasMore: read.next !== null,
          ...(loading === 'first' && { shape: rowCardShape(read.items) }),
        });
      } while (read.next && read.items === loaded);
      store.setState({ loading: null });
    } catch (error) {
      // The failure itself may name the add-on's address.
      console.warn('[Discovery] Failed:', (error as Error | null)?.name);
      if (isCurrent()) store.setState({ loading: null, hasFailed: true });
    }
  }

  return {
    store,
    async show(request: PagesRequest | null): Promise<void> {
      shown = request;
      if (request) return load(request, 'first');
      runs.end();
      store.setState({ items: [], loading: null, hasMore: false, hasFailed: false });
    },
    async loadMore(): Promise<void> {
      const { loading, hasMore, items } = store.getState();
      if (shown && !loading && hasMore) await load(shown, items.length > 0 ? 'more' : 'first');
    },
    end: runs.end,
  };
}
