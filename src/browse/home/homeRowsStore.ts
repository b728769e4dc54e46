import { createStore } from 'zustand/vanilla';
import type { CatalogRow } from '#/addons/addonTypes';
import { type CatalogPage, loadMoreCatalogPages } from '#/addons/catalogs/catalogPaging';
import type { CatalogRowService } from '#/addons/catalogs/catalogRowService';
import { WAKE_UP_RETRY_DELAYS_MS } from '#/addons/protocol/requestLimits';
import { systemClock, wait } from '#/core/clock';
import { createLatestRun } from '#/core/latestRun';
import type { BackendOnline } from '#/core/requests/backendOnline';
import type { Unsubscribe } from '#/platform/subscription';
import { featuredItems, type RowItems } from './homeFeed';

interface HomeRowsState {
  /** Profile key (from `useProfileKey`) of the items, which other profiles must not see. */
  owner: string;
  items: RowItems;
  /** Whether too little has loaded to show Home. */
  isLoading: boolean;
  /** No row could be loaded or, without rows, the account's add-ons couldn't. */
  loadFailed: boolean;
  refreshing: boolean;
  /** Rows were missing after the last load. They are retried, and may appear while the user chooses a title. */
  hasLateRows: boolean;
}

interface HomeRowsServices {
  catalogs: Pick<CatalogRowService, 'fetchCatalogRowsProgressive' | 'fetchCatalogPage' | 'clearCatalogCache'>;
  addons: {
    /** The account's add-ons failed to load. */
    hasPullFailed(): boolean;
    pullAddons(): Promise<unknown>;
  };
  backendOnline: Pick<BackendOnline, 'subscribe' | 'tryLater'>;
  /** Resolves once the screen is visible. Further pages wait for it. */
  whenVisible: () => Promise<void>;
}

/** Home shows once the hero and this many rows have loaded. */
const ROWS_TO_START_WITH = 2;

/** Loads the titles of Home's catalogue rows for the active profile. */
export function createHomeRowsStore({ catalogs, addons, backendOnline, whenVisible }: HomeRowsServices) {
  const store = createStore<HomeRowsState>(() => ({
    owner: '',
    items: {},
    isLoading: true,
    loadFailed: false,
    refreshing: false,
    hasLateRows: false,
  }));
  const latest = createLatestRun();
  let rows: readonly CatalogRow[] = [];
  /** Number of rows that failed in the last load, and in its retries so far. */
  let failedCount = 0;
  /** Pages read so far, by row key. */
  const read = new Map<string, CatalogPage>();
  const loadingMore = new WeakSet<CatalogPage>();

  /** Rows that have never loaded, or whose add-on sent no titles: it may be waking up. */
  const missingRows = () => rows.filter(({ key }) => !read.get(key)?.readIds.size);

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

  /**
   * Loads a few more pages of a kid's row, since a single one may have no titles for kids. Other rows end after one page
   * (`readRowStart`).
   */
  async function loadMore(key: string): Promise<void> {
    const row = rows.find((one) => one.key === key);
    const held = read.get(key);
    if (!row || !held?.next || loadingMore.has(held)) return;
    loadingMore.add(held);
    let more = held;
    try {
      const reading = loadMoreCatalogPages(held, (from) => catalogs.fetchCatalogPage(row, { from }), { whenVisible });
      for await (const { read: soFar } of reading) {
        // The row was reloaded meanwhile, or the profile changed.
        if (read.get(key) !== held) return;
        more = soFar;
      }
    } catch {
      // The row stays as it is, and reaching its end tries again.
    }
    loadingMore.delete(held);
    if (more !== held) keep(key, more);
  }

  function fetchRows(wanted: readonly CatalogRow[]): Promise<{ failed: number }> {
    const { owner } = store.getState();
    const onRow = (key: string, page: CatalogPage, isDone: boolean) => {
      const { owner: present, items } = store.getState();
      // Partial results show at once, but don't replace a longer row during a refresh.
      if (present === owner && (isDone || !items[key]?.length)) keep(key, page);
    };
    return catalogs.fetchCatalogRowsProgressive(wanted, onRow, whenVisible);
  }

  /** Reloads only `missingRows`. */
  async function retryMissing(isLatest: () => boolean): Promise<void> {
    // Failed rows that have loaded before still show their titles, and aren't retried here.
    const otherFailedCount = failedCount - rows.filter(({ key }) => !read.has(key)).length;
    for (const delay of WAKE_UP_RETRY_DELAYS_MS) {
      const missing = missingRows();
      if (missing.length === 0) return;
      await wait(systemClock, delay);
      if (!isLatest()) return;
      const { failed } = await fetchRows(missing);
      if (!isLatest()) return;
      failedCount = otherFailedCount + failed;
    }
  }

  async function load(): Promise<void> {
    const isLatest = latest.begin();
    failedCount = 0;
    const { failed } = await fetchRows(rows);
    if (!isLatest()) return;
    const loadFailed = rows.length === 0 ? addons.hasPullFailed() : failed === rows.length;
    store.setState({ isLoading: false, loadFailed, hasLateRows: missingRows().length > 0 });
    failedCount = failed;
    const isEmpty = Object.values(store.getState().items).every((items) => items.length === 0);
    // Schedules a retry. For a guest, nothing else would notice that the connection is back.
    if (loadFailed || (failed > 0 && isEmpty)) backendOnline.tryLater();
    else void retryMissing(isLatest);
  }

  async function pullMissingAddons(): Promise<void> {
    if (addons.hasPullFailed()) await addons.pullAddons();
  }

  return {
    store,

    /** Must be called when the installed add-ons or the profile change. */
    show(next: readonly CatalogRow[], owner: string): void {
      rows = next;
      if (store.getState().owner !== owner) {
        read.clear();
        store.setState({ owner, items: {} });
      }
      store.setState(startsLoading());
      void load();
    },

    /** Must be called when pulling the add-ons succeeds or fails. Without catalogues, the result sets `loadFailed`. */
    noteAddonPull(pullFailed: boolean): void {
      if (rows.length === 0) store.setState({ loadFailed: pullFailed });
    },

    /** Reloads everything while the current rows stay visible. */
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

    loadMore,

    /** Reloads failed rows once the backend is online. Returns a function that stops this. */
    connect(): Unsubscribe {
      const stopFollowing = backendOnline.subscribe(() => {
        if (failedCount > 0) void load();
      });
      return () => {
        stopFollowing();
        latest.end();
        read.clear();
      };
    },
  };
}
