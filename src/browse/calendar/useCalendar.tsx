import { use, useCallback, useEffect, useLayoutEffect, useReducer, useState } from 'react';
import { useStore } from 'zustand';
import { useProfiles } from '#/account/ProfileProvider';
import { useAddons } from '#/addons/AddonProvider';
import { catalogService } from '#/addons/titles/catalogService';
import { useWhenOnline } from '#/core/requests/useWhenOnline';
import { storage } from '#/core/storage';
import { useToday, watchReturns } from '#/core/useToday';
import { type HistoryItem, historyItemKey } from '#/library/history/historyItem';
import { isEpisodeWatched } from '#/library/history/watchedIndexRules';
import { useLibrary } from '#/library/LibraryProvider';
import { useWatchedIndexSet } from '#/library/titles/useFinishedTitles';
import { useHistoryOfAllTitles } from '#/library/titles/useHistoryOfAllTitles';
import { ScreenVisibilityContext, whenVisible } from '#/platform/views/navigation/screenVisibility';
import { useIsLoadingFirstAddons } from '../AddonsBoundary';
import { useCheckedTitles } from '../useAllowedTitles';
import { buildAgenda, type IsWatched } from './calendarAgenda';
import { useCalendarHidden } from './calendarHidden';
import { createCalendarMetasStore } from './calendarMetasStore';
import { agendaSeriesOf, mergeSeriesSet } from './followedSeries';

function watchedTest(history: readonly HistoryItem[], index: ReadonlySet<string>): IsWatched {
  const rows = new Map(history.map((row) => [historyItemKey(row), row]));
  return (imdbId, season, episode) =>
    isEpisodeWatched(rows.get(historyItemKey({ imdbId, season, episode })), index, imdbId, season, episode);
}

export type Calendar = ReturnType<typeof useCalendar>;

/** The calendar of the profile that is active at mount. */
export function useCalendar() {
  const profileId = useProfiles(({ activeProfile }) => activeProfile?.id);
  const library = useLibrary((state) => state.library);
  const isSnapshotComing = useLibrary((state) => state.isSnapshotComing);
  const history = useHistoryOfAllTitles();
  const index = useWatchedIndexSet();
  const today = useToday();
  const [reloads, setReloads] = useState(0);
  // The page may stay open for days. Looking again requests only what is outdated, and nothing while another tab is open.
  const [looks, countLook] = useReducer((last: number) => last + 1, 0);
  const visibility = use(ScreenVisibilityContext);
  const lookAgain = useCallback(() => void whenVisible(visibility).then(countLook), [visibility]);
  useEffect(() => watchReturns(lookAgain), [lookAgain]);
  const hidden = useCalendarHidden(reloads).ids;
  const [episodes] = useState(() =>
    createCalendarMetasStore({
      profileId,
      storage,
      getMetadata: catalogService.getMetadataOrThrow,
      now: Date.now,
    }),
  );
  const { metas, loading, refreshing, failed } = useStore(episodes.store);

  const { allowed: followed, isChecking } = useCheckedTitles(
    mergeSeriesSet(library, history).filter(({ imdbId }) => !hidden.includes(imdbId)),
  );
  const followedKey = followed.map(({ imdbId }) => imdbId).join('\n');
  const addons = useAddons(({ activeAddons }) => activeAddons);
  const isLoadingAddons = useIsLoadingFirstAddons();
  const hasAddonFailure = useAddons((state) => state.addons.length === 0 && state.pullFailed);
  // biome-ignore lint/correctness/useExhaustiveDependencies: `reloads` and `addons` are triggers
  useLayoutEffect(() => episodes.clearResults(), [episodes, reloads, addons]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: every dependency triggers a load
  useLayoutEffect(() => {
    // In a kid's profile, waits until it is known which series are allowed. Otherwise each allowed one would start
    // another load, and the stored episodes would be replaced by those of an incomplete list.
    if (!isChecking) void episodes.load(followedKey ? followedKey.split('\n') : []);
  }, [episodes, followedKey, isChecking, reloads, looks, addons]);
  useEffect(() => episodes.end, [episodes]);

  const reload = () => {
    episodes.store.setState({ refreshing: !failed });
    setReloads(reloads + 1);
  };
  useWhenOnline(() => (failed ? reload() : lookAgain()));

  // Without the account's add-ons, it isn't certain that a series is unknown.
  const isEmpty = Object.keys(metas).length === 0;
  return {
    today,
    refreshing,
    failed: failed || (isEmpty && hasAddonFailure),
    reload,
    loading: followed.length > 0 ? loading || (isEmpty && isLoadingAddons) : isChecking || isSnapshotComing,
    agenda: buildAgenda(agendaSeriesOf(followed, metas), today, watchedTest(history, index)),
    followsAny: followed.length > 0,
  };
}
