import { createStore } from 'zustand/vanilla';
import { createLatestRun } from '#/core/latestRun';
import { reportMediaServerFailure } from '#/core/reports/telemetry';
import type { MediaServerClient } from '../../client/mediaServerClient';
import { statusOf } from '../../client/mediaServerError';
import { loadContinueLists } from '../../home/continueLists';
import { type ServerContinueEntry, serverContinueEntries } from '../../home/serverContinue';
import type { ServerItem } from '../../rules/serverItems';
import { type VideoLibrary, videoLibraries } from '../../rules/serverLibraries';
import type { MediaServerStatus } from '../../rules/serverStatus';
import { allowedItems, requestItems, shownItems } from './shownItems';

const PAGE_SIZE = 50;

interface ServerPaneRow {
  library: VideoLibrary;
  items: ServerItem[];
  /**
   * Start index of the next page, or null after the last one. Differs from `items.length`, since some items may be
   * hidden.
   */
  next: number | null;
}

interface ServerPaneState {
  status: 'idle' | 'ready' | 'offline' | 'starting' | 'error' | 'signin';
  isLoading: boolean;
  client: MediaServerClient | null;
  inProgress: ServerContinueEntry[];
  rows: ServerPaneRow[];
}

const FAILURES: Partial<Record<MediaServerStatus, ServerPaneState['status']>> = {
  OFFLINE: 'offline',
  STARTING: 'starting',
  AUTH_REQUIRED: 'signin',
};

/**
 * Loads pages until there are new items to show. Items that have moved to a later page meanwhile aren't added twice.
 */
async function withNextPage(client: MediaServerClient, row: ServerPaneRow): Promise<ServerPaneRow> {
  const { library, next: startIndex } = row;
  if (startIndex === null) return row;
  const { id: parentId, itemType } = library;
  const query = { parentId, types: [itemType], startIndex, limit: PAGE_SIZE, newest: itemType !== 'BoxSet' };
  const page = await requestItems(client, query);
  const shownIds = new Set(row.items.map(({ Id }) => Id));
  const added = (await shownItems(client, page.items)).filter(({ Id }) => !shownIds.has(Id));
  const end = startIndex + page.items.length;
  const grown = { library, items: [...row.items, ...added], next: end > startIndex && end < page.total ? end : null };
  return added.length > 0 ? grown : withNextPage(client, grown);
}

async function loadInProgress(client: MediaServerClient, entryId: string): Promise<ServerContinueEntry[]> {
  const entries = serverContinueEntries([await loadContinueLists(client, entryId)], { includeUnmatched: true });
  const allowed = await allowedItems(
    client,
    entries.map(({ item }) => item),
  );
  return entries.filter(({ item }) => allowed.includes(item));
}

/** The libraries of one server. A failed load keeps the rows. If two loads overlap, the later one wins. */
export function createServerPaneStore(entryId: string, getClient: (id: string) => Promise<MediaServerClient | null>) {
  const store = createStore<ServerPaneState>(() => ({
    status: 'idle',
    isLoading: false,
    client: null,
    inProgress: [],
    rows: [],
  }));
  const growing = new Set<ServerPaneRow>();
  const loads = createLatestRun();
  const progressRuns = createLatestRun();

  async function read(hiddenViews: readonly string[]): Promise<Partial<ServerPaneState>> {
    const client = await getClient(entryId);
    if (!client) return { status: 'signin' };
    const readRows = async () => {
      const libraries = videoLibraries(await client.views()).filter(({ id }) => !hiddenViews.includes(id));
      return Promise.all(libraries.map((library) => withNextPage(client, { library, items: [], next: 0 })));
    };
    const [rows, inProgress] = await Promise.all([readRows(), loadInProgress(client, entryId)]);
    return { status: 'ready', client, inProgress, rows: rows.filter(({ items }) => items.length > 0) };
  }

  return {
    store,

    async load(hiddenViews: readonly string[] = []): Promise<void> {
      const isCurrent = loads.begin();
      progressRuns.end();
      store.setState({ isLoading: true });
      const outcome = await read(hiddenViews).catch((error) => {
        reportMediaServerFailure('browse', error, 'step=library');
        return { status: FAILURES[statusOf(error)] ?? 'error' };
      });
      if (isCurrent()) store.setState({ ...outcome, isLoading: false });
    },

    /** Does nothing to a row that `load` has replaced meanwhile. */
    async loadMore(row: ServerPaneRow): Promise<void> {
      const { client } = store.getState();
      if (!client || row.next === null || growing.has(row)) return;
      growing.add(row);
      try {
        const grown = await withNextPage(client, row);
        store.setState(({ rows }) => ({ rows: rows.map((other) => (other === row ? grown : other)) }));
      } catch (error) {
        reportMediaServerFailure('browse', error, 'step=more');
        if (store.getState().rows.includes(row)) store.setState({ status: 'offline' });
      } finally {
        growing.delete(row);
      }
    },

    /** Keeps the loaded pages of the libraries. On failure, the list stays as it is. */
    async reloadInProgress(): Promise<void> {
      const { client } = store.getState();
      const isCurrent = progressRuns.begin();
      const inProgress = client && (await loadInProgress(client, entryId).catch(() => null));
      if (inProgress && isCurrent()) store.setState({ inProgress });
    },

    markOffline: () => store.setState({ status: 'offline' }),
  };
}
