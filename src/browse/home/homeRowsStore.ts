import { createStore } from 'zustand/vanilla';
import type { CatalogRow } from '#/addons/addonTypes';
import type { CatalogRowService } from '#/addons/catalogs/catalogRowService';
import { createNewestRun } from '#/core/newestRun';
import { featuredItems, type RowItems } from './homeFeed';

interface HomeRowsState {
  /** For whom the items were loaded. Nobody else gets to see them. */
  owner: string;
  items: RowItems;
  /** There is not enough to show yet. */
  isLoading: boolean;
  /** Nobody answered. */
  loadFailed: boolean;
  refreshing: boolean;
}

interface HomeRowsServices {
  catalogs: Pick<CatalogRowService, 'fetchCatalogRowsProgressive' | 'clearCatalogCache'>;
  addons: {
    /** The account could not say which add-ons there are. */
    hasPullFailed(): boolean;
    pullAddons(): Promise<unknown>;
  };
}

/** With the hero and this many rows the screen is worth looking at; the others join as they come. */
const ROWS_TO_START_WITH = 2;

/** The titles in the catalogue rows of Home, for whoever is watching. */
export function createHomeRowsStore({ catalogs, addons }: HomeRowsServices) {
  const store = createStore<HomeRowsState>(() => ({
    owner: '',
    items: {},
    isLoading: true,
    loadFailed: false,
    refreshing: false,
  }));
  const newest = createNewestRun();
  let rows: readonly CatalogRow[] = [];

  const isWorthShowing = (items: RowItems) =>
    featuredItems(rows, items).length > 0 &&
    rows.filter(({ key }) => (items[key]?.length ?? 0) > 0).length >= ROWS_TO_START_WITH;

  const startsLoading = () => ({ isLoading: !isWorthShowing(store.getState().items) });

  async function load(): Promise<void> {
    const isNewest = newest.begin();
    const { owner } = store.getState();
    store.setState({ loadFailed: false });
    const wanted = rows;
    const { failed } = await catalogs.fetchCatalogRowsProgressive(wanted, (key, loaded) => {
      const state = store.getState();
      if (state.owner !== owner) return;
      const items = { ...state.items, [key]: loaded };
      store.setState({ items, isLoading: state.isLoading && !isWorthShowing(items) });
    });
    if (!isNewest()) return;
    const loadFailed = wanted.length === 0 ? addons.hasPullFailed() : failed === wanted.length;
    store.setState({ isLoading: false, loadFailed });
  }

  async function pullMissingAddons(): Promise<void> {
    if (addons.hasPullFailed()) await addons.pullAddons();
  }

  return {
    store,

    /** Follows the installed add-ons and the profile. */
    show(next: readonly CatalogRow[], owner: string): void {
      rows = next;
      if (store.getState().owner !== owner) store.setState({ owner, items: {} });
      store.setState(startsLoading());
      void load();
    },

    /** The account has answered, or has failed to, while there is no catalogue to ask. */
    noteAddonPull(pullFailed: boolean): void {
      if (rows.length === 0) store.setState({ loadFailed: pullFailed });
    },

    /** Asks for everything anew, with what there is still on the screen. */
    async refresh(): Promise<void> {
      store.setState({ refreshing: true });
      await pullMissingAddons();
      catalogs.clearCatalogCache();
      await load();
      store.setState({ refreshing: false });
    },

    async retry(): Promise<void> {
      store.setState(startsLoading());
      await pullMissingAddons();
      await load();
    },

    end: newest.end,
  };
}
