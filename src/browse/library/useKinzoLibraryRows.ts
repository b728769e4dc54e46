/*
 * Sorts the active profile's titles into library rows and a continue-watching list, from its
 * library, its history and its trackers. Stored tracker titles are merged with the live ones
 * first; from these follow the watched facts, then the look-ups for names and episodes, then the
 * titles in progress, and at last the sorted rows. Both the items and the list in progress go
 * through the allowed-titles hooks before they are shown. After each render the result goes to the
 * rows cache, together with the store values it was computed from.
 */
import { useEffect, useMemo } from 'react';
import { useProfiles } from '#/account/ProfileProvider';
import { storage } from '#/core/storage';
import { asRecord } from '#/core/values/records';
import { buildContinueWatchingList, libraryInProgress } from '#/library/continue/continueWatchingList';
import { getCachedSeriesFacts } from '#/library/episodes/seriesEpisodeCache';
import { useEpisodeSignals } from '#/library/episodes/useEpisodeSignals';
import type { LibraryItem } from '#/library/items/libraryItem';
import { useLibrary, useLibraryStore } from '#/library/LibraryProvider';
import { collectOrderSources, type OrderSources } from '#/library/titles/libraryOrder';
import { historyOnlyItems, lastWatchedById, projectLibraryRows, rowsWhenReady } from '#/library/titles/libraryRows';
import { useTitleMeta, useWithTitles } from '#/library/titles/titleMetaCache';
import { useHistoryOfAllTitles } from '#/library/titles/useHistoryOfAllTitles';
import { usePindle, useSimkl } from '#/library/trackers/TrackerProviders';
import type { TrackerItem } from '#/library/trackers/trackerItems';
import type { TrackerState } from '#/library/trackers/trackerStore';
import { useCalendarHidden } from '../calendar/calendarHidden';
import { useAllowedTitles, useCheckedTitles } from '../useAllowedTitles';
import { factsOf, type KnownTitles, kinzoOrderKey, mergeKnownTitles, requiredLookUps, watchedOf } from './libraryFacts';
import { cacheLibraryRows } from './libraryRowsCache';

// Each step processes thousands of titles, so each is memoized by hand with its own dependencies.

const NO_ITEMS: readonly TrackerItem[] = [];
/**
 * One shared array, so that renders before `ready` pass on the same value instead of a new `[]`
 * each time.
 */
const NONE: readonly never[] = [];
/**
 * A disconnected tracker has no say in the order. Returning the shared `NO_ITEMS` keeps the
 * selector's result stable, so the memo that depends on it does not run again.
 */
const connectedItems = ({ status, items }: TrackerState) => (status?.connected ? items : NO_ITEMS);

function useLibraryOrderSources(): OrderSources {
  const library = useLibrary((state) => state.library);
  const history = useHistoryOfAllTitles();
  const simkl = useSimkl(connectedItems);
  const pindle = usePindle(connectedItems);
  return useMemo(
    () =>
      collectOrderSources({
        historyLastWatched: lastWatchedById(history),
        library: library.map(({ imdbId, watchedAt, addedAt }) => ({ imdbId, lastWatchedAt: watchedAt, addedAt })),
        trackers: [simkl, pindle],
      }),
    [library, history, simkl, pindle],
  );
}

/**
 * Selects the load function itself, or null while disconnected. The effects that depend on it
 * therefore run when a tracker connects, not at each change of its status.
 */
const loaderOf = ({ status, loadLibrary }: TrackerState) => (status?.connected ? loadLibrary : null);

/**
 * The active profile's titles from trackers, stored across restarts. `simkl` and `pindle` never hold another profile's
 * titles, since a profile switch clears the trackers' stores at once.
 */
function useKnownTitles(): KnownTitles {
  // Without an active profile the key is falsy, and nothing is read from storage or written to it.
  const key = useProfiles(({ activeProfile }) => activeProfile && `library_known_titles_${activeProfile.id}`);
  const simkl = useSimkl((state) => state.items);
  const pindle = usePindle((state) => state.items);
  const loadSimkl = useSimkl(loaderOf);
  const loadPindle = usePindle(loaderOf);
  // `void` keeps the call's result from React, which would take a returned value for a cleanup
  // function. While the tracker is disconnected, the optional call does nothing.
  useEffect(() => void loadSimkl?.({ background: true, refreshIfStale: true }), [loadSimkl]);
  useEffect(() => void loadPindle?.({ background: true, refreshIfStale: true }), [loadPindle]);

  // Storage is read again only when the profile or the trackers' items change. Until the trackers
  // have items, the stored titles alone fill the result.
  const trackerTitles = useMemo(
    () => (key ? mergeKnownTitles(asRecord(storage.getJSON(key)) as KnownTitles, [...simkl, ...pindle]) : {}),
    [key, simkl, pindle],
  );
  // With both trackers empty, as right after a profile switch, nothing is written and the stored
  // titles stay as they are.
  const hasItems = simkl.length + pindle.length > 0;
  useEffect(() => {
    if (key && hasItems) storage.setJSON(key, trackerTitles);
  }, [key, hasItems, trackerTitles]);
  return trackerTitles;
}

export type KinzoLibrary = ReturnType<typeof useKinzoLibraryRows>;

/** Sorts the profile's titles into rows, based on its library, history and trackers. */
export function useKinzoLibraryRows() {
  const library = useLibrary((state) => state.library);
  // Used only for the cache call at the end. The rows are computed from `useHistoryOfAllTitles`
  // instead.
  const held = useLibrary((state) => state.history);
  const isSnapshotComing = useLibrary((state) => state.isSnapshotComing);
  const history = useHistoryOfAllTitles();
  const index = useLibrary((state) => state.watchedIndex);
  const dismissals = useLibrary((state) => state.cwDismissals);
  const trackerTitles = useKnownTitles();
  const orderSources = useLibraryOrderSources();
  const { ids, ready } = useCalendarHidden();

  const watched = useMemo(() => watchedOf(history, index, trackerTitles), [history, index, trackerTitles]);
  // Decides what must be fetched: `nameless` goes to the title look-up, the whole result to the
  // episode signals.
  const lookUps = useMemo(
    () => requiredLookUps(library, history, watched, trackerTitles),
    [library, history, watched, trackerTitles],
  );
  const metas = useTitleMeta(lookUps.nameless);
  const episodeSignals = useEpisodeSignals(history, lookUps);

  // Both results come from one memo because `factsFor` needs the ids in progress. It gets a new
  // identity when any input changes, which in turn makes the memo for `rows` run again.
  const { inProgress, factsFor } = useMemo(() => {
    const hiddenIds = new Set(ids);
    const list = buildContinueWatchingList(history, episodeSignals, dismissals, library);
    const entries = libraryInProgress(list, hiddenIds);
    const inProgressIds = new Set(entries.map(({ imdbId }) => imdbId));
    // `getCachedSeriesFacts` reads a cache that changes with `episodeSignals`, so it needs no other dependency.
    const sources = { watched, hiddenIds, inProgressIds, seriesFacts: getCachedSeriesFacts };
    return { inProgress: entries, factsFor: (item: LibraryItem) => factsOf(item, sources) };
  }, [history, episodeSignals, dismissals, library, ids, watched]);

  const { allowed: items, isChecking } = useCheckedTitles(
    useMemo(() => {
      // An empty title or poster falls through to the looked-up one because of `||`; the year
      // falls through only when it is null or undefined.
      const describe = (id: string) => ({
        title: trackerTitles[id]?.title || metas[id]?.name,
        poster: trackerTitles[id]?.poster || metas[id]?.poster,
        year: trackerTitles[id]?.year ?? metas[id]?.year,
        lastWatchedAt: watched.lastAt.get(id),
      });
      // Adds missing names and years: titles that were only marked as watched may have been stored without them.
      const saved = library.map((item) => {
        // Complete items keep their identity. Otherwise only gaps are filled: an item titled 'A'
        // without a year, for which 1999 is found, keeps 'A' and gets 1999. If no year is found,
        // the spread adds nothing.
        if (item.title && item.year) return item;
        const { title, year } = describe(item.imdbId);
        return { ...item, title: item.title || title || '', ...(year && { year: item.year ?? year }) };
      });
      return [...saved, ...historyOnlyItems(library, history, watched.episodeCounts, watched.movies, describe)];
    }, [library, history, watched, trackerTitles, metas]),
  );
  const rows = useMemo(
    () => projectLibraryRows(items, factsFor, (item) => kinzoOrderKey(orderSources, item)),
    [items, factsFor, orderSources],
  );
  // Until the hidden ids are ready, `inProgress` was built with an unfinished set, so an empty
  // list is passed on instead.
  const continueWatching = useWithTitles(useAllowedTitles(ready ? inProgress : NONE));
  const isComplete = ready && !isChecking && !isSnapshotComing;

  const shown = {
    rows: rowsWhenReady(rows, ready),
    continueWatching,
    isComplete,
    episodeSignals,
    factsFor,
    orderSources,
  };
  const store = useLibraryStore();
  // Has no dependency list on purpose of its effect: it runs after every render. `getState()` is
  // read at that moment, so it can be newer than the values this render used.
  useEffect(() => {
    cacheLibraryRows(
      shown,
      { library, history: held, watchedIndex: index, cwDismissals: dismissals },
      store.getState(),
    );
  });
  return shown;
}
