import { createStore, type StoreApi } from 'zustand';
import type { AddonStream, InstalledAddon } from '#/addons/addonTypes';
import type { AddonsState } from '#/addons/list/addonStoreTypes';
import { getStreamAddons } from '#/addons/protocol/streamQuery';
import type { AddonLoadState } from '#/addons/streams/addonLoadStates';
import { createLatestRun } from '#/core/latestRun';
import type { NetworkState } from '#/core/network';
import type { PlaybackBreadcrumbs } from '#/core/reports/breadcrumbs';
import type { ProfileSettings } from '#/core/settings/profileSettings';
import type { Unsubscribe } from '#/platform/subscription';
import { bingeGroupFor } from '../bingeGroups';
import { orderStreams } from '../ranking/streamOrdering';
import { recordArrivals } from './rowHistory';
import {
  type AddonFailure,
  type AddonOutcomes,
  loadStatesOf,
  type ScanEnd,
  sourcesRefreshMerge,
  streamScanEnd,
} from './scanRules';

/** An older list is loaded again, since many links expire after an hour, but must last until the end of the film. */
const LIST_MAX_AGE_MS = 15 * 60_000;

interface ScanProgress {
  /** True initially, before the first request. */
  scanning: boolean;
  /** Null before the first search. */
  queriedIds: readonly string[] | null;
  startedAt: number | null;
  /** This search's rows, in order of arrival. */
  streamRows: readonly AddonStream[];
  /** The rows from before a refresh. */
  previousRows: readonly AddonStream[];
  responses: AddonOutcomes;
  countryHiddenCount: number;
  /** Null while searching, and if there was no add-on to search. */
  end: ScanEnd | null;
}

export interface ScanState extends ScanProgress {
  /** The add-ons that a search would use now. */
  streamAddons: readonly InstalledAddon[];
  orderedRows: readonly AddonStream[];
  loadStates: readonly AddonLoadState[];
  /** The add-on chosen as filter. Applies only while it has rows. */
  chosenAddonId: string | null;
}

export const activeFilter = ({ loadStates, chosenAddonId }: ScanState): string | null =>
  loadStates.find(({ id, state }) => id === chosenAddonId && state === 'ready')?.id ?? null;

/** Whether the list must be refreshed before a source is chosen from it. */
export const isListStale = ({ startedAt }: Pick<ScanState, 'startedAt'>, now: number): boolean =>
  startedAt !== null && now - startedAt > LIST_MAX_AGE_MS;

/** Whether there is an add-on that the last search didn't include. */
export const hasNewAddon = ({ queriedIds, streamAddons }: ScanState): boolean =>
  queriedIds !== null && streamAddons.some(({ id }) => !queriedIds.includes(id));

/** `leading` rows come first, but are hidden while the list is filtered by add-on. */
export function shownRowsOf(scan: ScanState, leading: readonly AddonStream[] = []): readonly AddonStream[] {
  const filter = activeFilter(scan);
  if (filter !== null) return scan.orderedRows.filter(({ addonId }) => addonId === filter);
  return leading.length > 0 ? [...leading, ...scan.orderedRows] : scan.orderedRows;
}

export type ReadonlyStore<State> = Pick<StoreApi<State>, 'getState'> & { subscribe(listener: () => void): Unsubscribe };

interface ScanDependencies {
  addons: ReadonlyStore<Pick<AddonsState, 'addons' | 'activeAddons' | 'queryAllStreams'>>;
  settings: ReadonlyStore<{ settings: ProfileSettings }>;
  readNetwork(): Promise<NetworkState>;
  /** Awaited before a search ends, since the next step depends on whether torrents can play. */
  p2pAvailable(): Promise<boolean>;
}

interface ScanRequest {
  /** Used to prefer the title's remembered release group. */
  titleId: string;
  /** Names of the film, or of the series and the episode. */
  names: readonly (string | undefined)[];
  type: string;
  /** Id of the episode, else of the title. Add-ons without streams for it are queried with the next one. */
  videoIds: readonly string[];
  /** For a refresh: keeps the old rows until new ones arrive. */
  keepsRows?: boolean;
  trace?: PlaybackBreadcrumbs;
}

const NOT_STARTED: ScanProgress = {
  scanning: true,
  queriedIds: null,
  startedAt: null,
  streamRows: [],
  previousRows: [],
  responses: {},
  countryHiddenCount: 0,
  end: null,
};

/**
 * Requests a title's sources from all add-ons, and sorts them as they arrive. A new search replaces the previous one.
 */
export function createSourceScan({ addons, settings, readNetwork, p2pAvailable }: ScanDependencies) {
  const runs = createLatestRun();
  let titleId = '';

  function listing(progress: ScanProgress) {
    const { previousRows, streamRows, queriedIds, responses, startedAt } = progress;
    const streamAddons = getStreamAddons(addons.getState().activeAddons);
    // Drops the rows of add-ons that have been removed, here or on another device.
    const activeIds = new Set<string | undefined>(streamAddons.map(({ id }) => id));
    const rows = sourcesRefreshMerge(previousRows, streamRows, queriedIds ?? [], responses);
    const activeRows = rows.filter(({ addonId }) => activeIds.has(addonId));
    const orderedRows = orderStreams(activeRows, {
      ...settings.getState().settings,
      addons: addons.getState().addons,
      activeBingeGroup: bingeGroupFor(titleId),
    });
    return {
      streamAddons,
      orderedRows,
      loadStates: loadStatesOf(streamAddons, responses, orderedRows, startedAt, Date.now()),
    };
  }

  const store = createStore<ScanState>(() => ({ ...NOT_STARTED, ...listing(NOT_STARTED), chosenAddonId: null }));
  const { getState, setState } = store;
  const update = (patch: Partial<ScanProgress>) => setState({ ...patch, ...listing({ ...getState(), ...patch }) });

  async function ask({ names, type, videoIds, trace }: ScanRequest, isCurrent: () => boolean): Promise<ScanEnd> {
    const failures: AddonFailure[] = [];
    const foundFor = names.filter((name) => name !== undefined);
    // Collects an add-on's rows until its outcome follows, so that both reach the list in one update.
    let arrived: AddonStream[] = [];
    let countryHiddenCount = 0;
    const found = await addons.getState().queryAllStreams(
      type,
      videoIds,
      (streams) => {
        const rows = streams.map((stream) => ({ ...stream, foundFor }));
        arrived = arrived.concat(rows);
        recordArrivals(rows, getState().previousRows, Date.now());
      },
      (_name, word, manifestId) => failures.push({ word, manifestId }),
      (addonId, outcome) => {
        if (!isCurrent()) return;
        update({ streamRows: arrived, countryHiddenCount, responses: { ...getState().responses, [addonId]: outcome } });
      },
      trace,
      (count) => {
        countryHiddenCount += count;
      },
    );
    await p2pAvailable();
    const isOnline = found.length > 0 || failures.length === 0 || (await readNetwork()).isConnected;
    return streamScanEnd(found.length, failures, isOnline);
  }

  return {
    store,

    /**
     * Calls `onEnd` when the search ends, just before the store's `end` is set. Doesn't call it if a newer search has
     * started, or if there is no add-on to search.
     */
    async start(request: ScanRequest, onEnd?: (end: ScanEnd, asked: readonly InstalledAddon[]) => void): Promise<void> {
      const isCurrent = runs.begin();
      titleId = request.titleId;
      const asked = getStreamAddons(addons.getState().activeAddons);
      const { previousRows, streamRows, queriedIds, responses } = getState();
      update({
        ...NOT_STARTED,
        scanning: asked.length > 0,
        queriedIds: asked.map(({ id }) => id),
        startedAt: Date.now(),
        previousRows: request.keepsRows
          ? sourcesRefreshMerge(previousRows, streamRows, queriedIds ?? [], responses)
          : [],
      });
      if (asked.length === 0) return;
      const end = await ask(request, isCurrent).catch((error): ScanEnd => {
        console.error('[Streams] Query failed:', error instanceof Error ? error.name : 'unknown');
        return { kind: 'error', failures: [] };
      });
      if (!isCurrent()) return;
      onEnd?.(end, asked);
      setState({ scanning: false, end });
    },

    chooseAddon: (chosenAddonId: string | null): void => setState({ chosenAddonId }),

    /**
     * Updates the list when add-ons or settings change. The returned function stops that, and ignores pending
     * responses.
     */
    connect(): Unsubscribe {
      const inputs = () => {
        const { streamSorting, maxFileSizeGb, audioLanguage } = settings.getState().settings;
        return [addons.getState().activeAddons, streamSorting, maxFileSizeGb, audioLanguage];
      };
      let lastInputs = inputs();
      const follow = () => {
        if (inputs().every((input, index) => input === lastInputs[index])) return;
        lastInputs = inputs();
        const { end } = getState();
        const listed = listing(getState());
        // The list becomes empty if the only add-on with results is removed.
        const isEmptied = end?.kind === 'found' && listed.orderedRows.length === 0;
        setState({ ...listed, ...(isEmptied && { end: { ...end, kind: 'empty' } }) });
      };
      const ends = [addons.subscribe(follow), settings.subscribe(follow), runs.end];
      return () => {
        for (const end of ends) end();
      };
    },
  };
}

export type SourceScan = ReturnType<typeof createSourceScan>;
