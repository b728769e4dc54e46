import { use, useEffect, useEffectEvent, useLayoutEffect, useState } from 'react';
import { useStore } from 'zustand';
import { useProfiles } from '#/account/ProfileProvider';
import { useAddons, useAddonsStore } from '#/addons/AddonProvider';
import type { CatalogItem } from '#/addons/addonTypes';
import { buildHomeCatalogRows, catalogRowService } from '#/addons/catalogs/catalogRowService';
import { migrateRowIds } from '#/addons/catalogs/catalogRows';
import { catalogService } from '#/addons/titles/catalogService';
import { retryFailedArt } from '#/cards/artwork/artEnv';
import type { HomeRow } from '#/cards/rows/homeRow';
import { backendOnline } from '#/core/requests/backendOnline';
import { isEntryEnabled } from '#/core/servers/mediaServerEntries';
import { useSettings } from '#/core/settings/SettingsProvider';
import { storage } from '#/core/storage';
import {
  type ContinueWatchingItem,
  excludeListed,
  excludeSettled,
  withOwnPositions,
} from '#/library/continue/continueWatchingList';
import { useLibrary } from '#/library/LibraryProvider';
import { mediaServerHomeRowIds } from '#/mediaservers/home/serverRowIds';
import { useMediaServerHomeRows } from '#/mediaservers/home/useMediaServerHomeRows';
import { ScreenVisibilityContext, whenVisible } from '#/platform/views/navigation/screenVisibility';
import { useAllowedTitles, useProfileKey } from '../useAllowedTitles';
import type { ContinueFeed } from './continue/useContinueFeed';
import type { EnrichEntries } from './hero/enrichCache';
import { createHeroEnrichment, imdbIdsOf } from './hero/heroEnrichment';
import { catalogHomeRows, featuredItems, type HomeListEntry, homeListData, type RowItems } from './homeFeed';
import { createHomeRowsStore } from './homeRowsStore';

export interface HomeFeed {
  featuredItems: CatalogItem[];
  heroEnrich: EnrichEntries;
  heroEnrichPending: boolean;
  listData: HomeListEntry[];
  /** Whether any catalogue has titles. Hidden catalogues count too. */
  hasAddonTitles: boolean;
  isLoading: boolean;
  /** No add-on could be reached. */
  loadFailed: boolean;
  /** No add-on or media server provides rows, or the add-ons failed to load: check `loadFailed` first. */
  needsCatalogs: boolean;
  refreshing: boolean;
  /** Missing rows may still appear. */
  hasLateRows: boolean;
  onRefresh(): void;
  retryCatalogs(): void;
  onRowEndReached(rowId: string): void;
}

const NO_ITEMS: RowItems = {};

/** The catalogue rows of the installed add-ons, for the active profile. */
function useCatalogRows() {
  const addonsStore = useAddonsStore();
  const addons = useAddons((state) => state.addons);
  const pullFailed = useAddons((state) => state.pullFailed);
  const isPulling = useAddons((state) => state.isLoading);
  const isKid = useProfiles((state) => state.isKidMode);
  const owner = useProfileKey();
  const visibility = use(ScreenVisibilityContext);
  const [home] = useState(() =>
    createHomeRowsStore({
      catalogs: catalogRowService,
      addons: {
        hasPullFailed: () => addonsStore.getState().pullFailed,
        pullAddons: () => addonsStore.getState().pullAddons(),
      },
      backendOnline,
      whenVisible: () => whenVisible(visibility),
    }),
  );
  const state = useStore(home.store);
  const rows = buildHomeCatalogRows(addons, isKid);
  // Includes `baseUrl`, so that the rows reload when an add-on is configured again.
  const rowSet = rows.map(({ key, baseUrl }) => `${key} ${baseUrl}`).join('|');

  const show = useEffectEvent(() => home.show(rows, owner));
  // A layout effect, so that one profile's titles never show for another.
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new `rows` array with the same catalogues needs no reload
  useLayoutEffect(() => show(), [rowSet, owner]);
  useEffect(() => home.noteAddonPull(pullFailed), [home, pullFailed]);
  useEffect(() => home.connect(), [home]);

  return {
    ...state,
    rows,
    items: state.owner === owner ? state.items : NO_ITEMS,
    // Without rows, the account's add-ons may still be loading.
    isLoading: state.isLoading || (rows.length === 0 && isPulling),
    refresh: home.refresh,
    retry: home.retry,
    loadMore: home.loadMore,
  };
}

function useHeroEnrichment(items: readonly CatalogItem[]) {
  const [enrichment] = useState(() =>
    createHeroEnrichment({ storage, enrich: catalogService.enrichMetadata, now: Date.now }),
  );
  const ids = imdbIdsOf(items).join('|');
  useEffect(() => void enrichment.follow(ids === '' ? [] : ids.split('|')), [enrichment, ids]);
  useEffect(() => enrichment.end, [enrichment]);
  return useStore(enrichment.store);
}

/** Media servers don't filter for kids, so their titles are checked like the library's. */
function useServerRows(refreshes: number, { entries, episodeSignals }: ContinueFeed): HomeRow[] {
  const history = useLibrary((state) => state.history);
  const dismissals = useLibrary((state) => state.cwDismissals);
  const isOwnRowHidden = useSettings(({ settings }) => settings.hiddenHomeRows.includes('continue'));
  const listed = isOwnRowHidden ? [] : entries;
  const rows = useMediaServerHomeRows(refreshes);
  const titles = rows.flatMap(({ items, continueItems = [] }) => [
    ...items.map(({ id, type }) => ({ imdbId: id, type })),
    ...continueItems,
  ]);
  const allowed = new Set(useAllowedTitles(titles).map(({ imdbId }) => imdbId));
  const continueItemsOf = (ofServers: readonly ContinueWatchingItem[]) => {
    const unsettled = excludeSettled(ofServers, history, episodeSignals, dismissals);
    return excludeListed(withOwnPositions(unsettled, history), listed).filter(({ imdbId }) => allowed.has(imdbId));
  };
  return rows.map(({ items, continueItems, ...row }) => ({
    ...row,
    items: items.filter(({ id }) => allowed.has(id)),
    ...(continueItems && { continueItems: continueItemsOf(continueItems) }),
  }));
}

/** Everything on Home except the continue-watching row. */
export function useHomeData(continueFeed: ContinueFeed): HomeFeed {
  const [refreshes, setRefreshes] = useState(0);
  const serverRows = useServerRows(refreshes, continueFeed);
  const catalogs = useCatalogRows();
  const { rows, items } = catalogs;
  const homeRowOrder = migrateRowIds(
    useSettings(({ settings }) => settings.homeRowOrder),
    rows,
  );
  const hiddenHomeRows = migrateRowIds(
    useSettings(({ settings }) => settings.hiddenHomeRows),
    rows,
  );
  // Whether a server's row is switched on, loaded or not. Those of a newly linked server are switched off.
  const hasServerRows = useSettings(({ settings }) =>
    settings.mediaServers?.some((server) => {
      const { movies, shows } = mediaServerHomeRowIds(server.id);
      return isEntryEnabled(server) && [movies, shows].some((id) => !hiddenHomeRows.includes(id));
    }),
  );
  const featured = featuredItems(rows, items);
  const { entries, isPending } = useHeroEnrichment(featured);
  return {
    featuredItems: featured,
    heroEnrich: entries,
    heroEnrichPending: isPending,
    listData: homeListData([...catalogHomeRows(rows, items), ...serverRows], { homeRowOrder, hiddenHomeRows }),
    hasAddonTitles: rows.some(({ key }) => items[key]?.length),
    isLoading: catalogs.isLoading,
    loadFailed: catalogs.loadFailed,
    needsCatalogs: rows.length === 0 && !hasServerRows,
    refreshing: catalogs.refreshing,
    hasLateRows: catalogs.hasLateRows,
    onRefresh: () => {
      retryFailedArt();
      setRefreshes((count) => count + 1);
      void catalogs.refresh();
    },
    retryCatalogs: () => void catalogs.retry(),
    onRowEndReached: (rowId) => void catalogs.loadMore(rowId),
  };
}
