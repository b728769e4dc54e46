import { createStore } from 'zustand/vanilla';
import type { CatalogRow } from '#/addons/addonTypes';
import { type CatalogPage, readCatalogOn } from '#/addons/catalogs/catalogPaging';
import type { CatalogRowService } from '#/addons/catalogs/catalogRowService';
import { createNewestRun } from '#/core/newestRun';
import type { BackendOnline } from '#/core/requests/backendOnline';
import type { Unsubscribe } from '#/platform/subscription';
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
  catalogs: Pick<CatalogRowService, 'fetchCatalogRowsProgressive' | 'fetchCatalogPage' | 'clearCatalogCache'>;
  addons: {
    /** The account could not say which add-ons there are. */
    hasPullFailed(): boolean;
    pullAddons(): Promise<unknown>;
  };
  reach: Pick<BackendOnline, 'subscribe' | 'tryLater'>;
  /** Holds back what only fills the rows further. */
  whenSeen: () => Promise<void>;
}

/** With the hero and this many rows the screen is worth looking at; the others join as they come. */
const ROWS_TO_START_WITH = 2;

/** The titles in the catalogue rows of Home, for whoever is watching. */
export function createHomeRowsStore({ catalogs, addons, reach, whenSeen }: HomeRowsServices) {
  const store = createStore<HomeRowsState>(() => ({
    owner: '',
    items: {},
    isLoading: true,
    loadFailed: false,
    refreshing: false,
  }));
  const newest = createNewestRun();
  let rows: readonly CatalogRow[] = [];
  /** How many of them could not be read by the last load that ended. */
  let unread = 0;
  /** What was read for each row, by its key. */
  const read = new Map<string, CatalogPage>();
  const readingOn = new WeakSet<CatalogPage>();

  const isWorthShowing = (items: RowItems) =>
    featuredItems(rows, items).length > 0 &&
    rows.filter(({ key }) => (items[key]?.length ?? 0) > 0).length >= ROWS_TO_START_WITH;

  const startsLoading = () => ({ isLoading: !isWorthShowing(store.getState().items), loadFailed: false });

  function keep(key: string, page: CatalogPage): void {
    read.set(key, page);
    const { items: before, isLoading } = store.getState();
    const items = { ...before, [key]: page.items };
    store.setState({ items, isLoading: isLoading && !isWorthShowing(items) });
  }

  /** A few pages at a time: for a kid they may hold nothing. */
  async function readOn(key: string): Promise<void> {
    const row = rows.find((one) => one.key === key);
    const held = read.get(key);
    if (!row || !held?.next || readingOn.has(held)) return;
    readingOn.add(held);
    let more = held;
    try {
      const reading = readCatalogOn(held, (from) => catalogs.fetchCatalogPage(row, { from }), { whenSeen });
      for await (const { read: soFar } of reading) {
        // Meanwhile the row was loaded anew, or for somebody else.
        if (read.get(key) !== held) return;
        more = soFar;
      }
    } catch {
      // The row stands as it is, and the next look at its end asks again.
    }
    readingOn.delete(held);
    if (more !== held) keep(key, more);
  }

  async function load(): Promise<void> {
    const isNewest = newest.begin();
    const { owner } = store.getState();
    const wanted = rows;
    unread = 0;
    const onRow = (key: string, page: CatalogPage, isDone: boolean) => {
      const { owner: present, items } = store.getState();
      // A slow add-on's first titles show at once, but do not take the place of a longer row that is read anew.
      if (present === owner && (isDone || !items[key]?.length)) keep(key, page);
    };
    const { failed } = await catalogs.fetchCatalogRowsProgressive(wanted, onRow, whenSeen);
    if (!isNewest()) return;
    const loadFailed = wanted.length === 0 ? addons.hasPullFailed() : failed === wanted.length;
    store.setState({ isLoading: false, loadFailed });
    unread = failed;
    const isEmpty = Object.values(store.getState().items).every((items) => items.length === 0);
    // A guest has nothing else that waits for the connection.
    if (loadFailed || (failed > 0 && isEmpty)) reach.tryLater();
  }

  async function pullMissingAddons(): Promise<void> {
    if (addons.hasPullFailed()) await addons.pullAddons();
  }

  return {
    store,

    /** Follows the installed add-ons and the profile. */
    show(next: readonly CatalogRow[], owner: string): void {
      rows = next;
      if (store.getState().owner !== owner) {
        read.clear();
        store.setState({ owner, items: {} });
      }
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

    /** Someone has come to the end of a row. */
    readOn,

    /** Reads what could not be read once the connection is back, until the answer is called. */
    connect(): Unsubscribe {
      const stopFollowing = reach.subscribe(() => {
        if (unread > 0) void load();
      });
      return () => {
        stopFollowing();
        newest.end();
        read.clear();
      };
    },
  };
}
