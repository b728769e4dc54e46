import { createStore } from 'zustand/vanilla';
import type { CatalogItem, CatalogRow } from '#/addons/addonTypes';
import { matchesCatalogYear, mergeCatalogPage } from '#/addons/catalogs/catalogPaging';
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
}

/** The pages of one catalogue. Showing another one starts at once, and what was still on its way is dropped. */
export function createCatalogPagesStore(fetchPage: CatalogRowService['fetchCatalogRowItems']) {
  const store = createStore<CatalogPages>(() => ({ items: [], shape: 'poster', loading: 'first', hasMore: true }));
  const runs = createNewestRun();
  let shown: PagesRequest | null = null;

  async function load({ row, genre, year }: PagesRequest, loading: 'first' | 'more'): Promise<void> {
    const isCurrent = runs.begin();
    const loaded = loading === 'first' ? [] : store.getState().items;
    store.setState({ items: loaded, loading, hasMore: true });
    try {
      const page = await fetchPage(row, { loaded: loaded.length, genre: genre || undefined });
      if (!isCurrent()) return;
      const wanted = year ? page.filter(({ releaseInfo }) => matchesCatalogYear(releaseInfo, year)) : page;
      const { items, added } = mergeCatalogPage(loaded, wanted);
      store.setState({
        items,
        loading: null,
        hasMore: added > 0,
        ...(loading === 'first' && { shape: rowCardShape(items) }),
      });
    } catch (error) {
      // The failure itself may name the add-on's address.
      console.warn('[Discovery] Failed:', (error as Error | null)?.name);
      if (isCurrent()) store.setState({ loading: null });
    }
  }

  return {
    store,
    async show(request: PagesRequest | null): Promise<void> {
      shown = request;
      if (request) return load(request, 'first');
      runs.end();
      store.setState({ items: [], loading: null, hasMore: false });
    },
    async loadMore(): Promise<void> {
      const { loading, hasMore } = store.getState();
      if (shown && !loading && hasMore) await load(shown, 'more');
    },
    end: runs.end,
  };
}
