import { metahubPosterUrl } from '#/cards/artwork/imageAddresses';
import type { HomeRow } from '#/cards/rows/homeRow';
import { systemClock } from '#/core/clock';
import { createLatestRun } from '#/core/latestRun';
import { reportMediaServerFailure } from '#/core/reports/telemetry';
import type { ActiveMediaServers } from '#/core/servers/activeMediaServers';
import type { MediaServerEntry } from '#/core/servers/mediaServerTypes';
import { createTimer } from '#/core/timer';
import { t } from '#/i18n/messages';
import type { Unsubscribe } from '#/platform/subscription';
import type { MediaServerClient } from '../client/mediaServerClient';
import { statusOf } from '../client/mediaServerError';
import { withResolvedImdb } from '../play/serverImdb';
import { progressEvents } from '../progressEvents';
import { mediaServerRegistry, signInKey } from '../registry/mediaServerRegistry';
import { imdbOfServerItem } from '../rules/serverItems';
import type { MediaServerStatus } from '../rules/serverStatus';
import { loadContinueLists } from './continueLists';
import { type ContinueLists, continueItemOf, serverContinueEntries } from './serverContinue';
import { mediaServerHomeRowIds, SERVER_CONTINUE_ROW_ID } from './serverRowIds';

const ROW_LENGTH = 18;
const RETRY_MS = 30_000;
/**
 * Failures that may be temporary. A server in one of these states is requested again later. During a scan of its
 * library, a server may respond with errors.
 */
const AWAY: readonly MediaServerStatus[] = ['OFFLINE', 'STARTING', 'ERROR'];
const LIBRARY_ROWS = [
  { row: 'movies', collectionType: 'movies', itemType: 'Movie', type: 'movie' },
  { row: 'shows', collectionType: 'tvshows', itemType: 'Series', type: 'series' },
] as const;

/**
 * The newest titles of the first library of each kind. The posters are public ones, since the server's own need its
 * token.
 */
async function libraryRows(
  client: MediaServerClient,
  entry: MediaServerEntry,
  hidden: readonly string[],
  keepRow: (id: string) => (error: unknown) => HomeRow[],
) {
  const ids = mediaServerHomeRowIds(entry.id);
  const wanted = LIBRARY_ROWS.filter(({ row }) => !hidden.includes(ids[row]));
  const views = wanted.length > 0 ? await client.views() : [];
  const load = async ({ row, collectionType, itemType, type }: (typeof wanted)[number]): Promise<HomeRow[]> => {
    const view = views.find((one) => one.collectionType === collectionType && !entry.hiddenViews?.includes(one.id));
    if (!view) return [];
    const newest = await client.items({ parentId: view.id, types: [itemType], limit: ROW_LENGTH, newest: true });
    const items = (await withResolvedImdb(newest.items)).flatMap((item) => {
      const id = imdbOfServerItem(item);
      if (!id) return [];
      return { id, imdb_id: id, type, name: item.Name ?? '', poster: metahubPosterUrl(id), year: item.ProductionYear };
    });
    const source = { catalog: 'mediaserver', addonId: `mediaserver:${entry.id}`, addonName: entry.name };
    // A server may have the same title twice.
    const distinct = items.filter(({ id }, index) => items.findIndex((other) => other.id === id) === index);
    return [{ id: ids[row], title: `${entry.name}: ${view.name}`, type, ...source, items: distinct }];
  };
  return (await Promise.all(wanted.map((one) => load(one).catch(keepRow(ids[one.row]))))).flat();
}

function continueRow(servers: readonly ContinueLists[]): HomeRow {
  const continueItems = serverContinueEntries(servers).flatMap((entry) =>
    entry.imdbId ? continueItemOf(entry, entry.imdbId, metahubPosterUrl(entry.imdbId)) : [],
  );
  const source = { catalog: 'mediaserver', addonId: 'mediaserver:all', addonName: '' };
  return {
    id: SERVER_CONTINUE_ROW_ID,
    title: t('Continue watching on your servers'),
    type: 'movie',
    ...source,
    items: [],
    continueItems,
  };
}

interface ServerHomeRows {
  reload(): void;
  end: Unsubscribe;
}

/**
 * Loads the rows of all servers in parallel, and calls `publish` after each server. Reloads them after signing in or
 * out, and when this device has changed a server's titles in progress. A server that is offline keeps its rows, and is
 * retried while the screen is visible. Hidden rows aren't loaded.
 */
export function subscribeServerHomeRows(
  { profileId, entries }: ActiveMediaServers,
  hidden: readonly string[],
  publish: (rows: HomeRow[]) => void,
  whenVisible: () => Promise<void>,
): ServerHomeRows {
  const { store, clientFor } = mediaServerRegistry;
  const servers = entries.map((entry) => ({
    entry,
    lists: [] as ContinueLists[],
    rows: [] as HomeRow[],
    isAway: false,
    runs: createLatestRun(),
    retry: createTimer(systemClock),
  }));

  async function loadServer(server: (typeof servers)[number]): Promise<void> {
    const { entry, runs, retry, isAway: wasAway } = server;
    const isCurrent = runs.begin();
    retry.cancel();
    let isAway = false;
    const noteFailure = (error: unknown) => {
      const isOff = AWAY.includes(statusOf(error));
      if (!isOff || !(wasAway || isAway)) reportMediaServerFailure('browse', error, 'step=home');
      isAway ||= isOff;
    };
    const keep =
      <Value>(earlier: Value) =>
      (error: unknown): Value => {
        noteFailure(error);
        return earlier;
      };
    const keepRow = (id: string) => keep(server.rows.filter((row) => row.id === id));
    const client = await clientFor(profileId, entry);
    const wantsContinue = client && !hidden.includes(SERVER_CONTINUE_ROW_ID);
    const [lists, rows] = await Promise.all([
      wantsContinue ? loadContinueLists(client, entry.id).then((one) => [one], keep(server.lists)) : [],
      client ? libraryRows(client, entry, hidden, keepRow).catch(keep(server.rows)) : [],
    ]);
    if (!isCurrent()) return;
    Object.assign(server, { lists, rows, isAway });
    publish([continueRow(servers.flatMap((one) => one.lists)), ...servers.flatMap((one) => one.rows)]);
    if (!isAway) return;
    retry.start(RETRY_MS, async () => {
      await whenVisible();
      if (isCurrent()) void loadServer(server);
    });
  }

  const reload = () => {
    for (const server of servers) void loadServer(server);
  };
  const keys = entries.map(({ id }) => signInKey(profileId, id));
  const endSignIns = store.subscribe(({ signIns }, { signIns: before }) => {
    // Ignores a sign-in state that was only just read from storage, since the running load uses it already.
    if (keys.some((key) => before[key] && signIns[key] !== before[key])) reload();
  });
  const endListening = progressEvents.add(reload);
  reload();
  return {
    reload,
    end() {
      endSignIns();
      endListening();
      for (const { runs, retry } of servers) {
        runs.end();
        retry.cancel();
      }
    },
  };
}
