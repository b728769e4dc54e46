import { createStore } from 'zustand/vanilla';
import type { CatalogItem, CatalogRow } from '#/addons/addonTypes';
import { matchesCatalogYear, mergeCatalogPage } from '#/addons/catalogs/catalogPaging';
import type { CatalogPage, CatalogRowService } from '#/addons/catalogs/catalogRowService';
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
  /** How far the catalogue was read, which is further than what is kept of it. */
  let next: CatalogPage['next'] | undefined;
  const readIds = new Set<string>();

  /** Reads on until something is kept: a page of titles that are all left out is no end. */
  async function load({ row, genre, year }: PagesRequest, loading: 'first' | 'more'): Promise<void> {
    const isCurrent = runs.begin();
    const loaded = loading === 'first' ? [] : store.getState().items;
    if (loading === 'first') {
      next = undefined;
      readIds.clear();
    }
    store.setState({ items: loaded, loading, hasMore: true, hasFailed: false });
    try {
      for (let hasMore = true, added = 0; hasMore && added === 0; ) {
        const page = await fetchPage(row, { from: next ?? undefined, genre: genre || undefined });
        if (!isCurrent()) return;
        // An add-on that knows no pages sends the first one again.
        const isNew = [...page.readIds].some((id) => !readIds.has(id));
        for (const id of page.readIds) readIds.add(id);
        next = page.next;
        hasMore = isNew && next !== null;
        const wanted = year
          ? page.items.filter(({ releaseInfo }) => matchesCatalogYear(releaseInfo, year))
          : page.items;
        const merged = mergeCatalogPage(loaded, wanted);
        added = merged.added;
        store.setState({
          items: merged.items,
          hasMore,
          ...(loading === 'first' && { shape: rowCardShape(merged.items) }),
        });
      }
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
