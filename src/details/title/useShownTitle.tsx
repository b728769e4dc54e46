import { useEffect, useState } from 'react';
import type { AddonMeta } from '#/addons/addonTypes';
import { useStoreWhileVisible } from '#/core/useStoreWhileVisible';
import { watchDay } from '#/core/useToday';
import { titleYear } from '#/library/items/yearAndRuntimeParsing';
import { useLibrary, useLibraryStore } from '#/library/LibraryProvider';
import { historyTitleFor, libraryTitleCorrection } from '#/library/titles/animeTitles';
import { keepTitleMeta } from '#/library/titles/titleMetaCache';
import { useWatchedIndexSet } from '#/library/titles/useFinishedTitles';
import { useHistoryOfAllTitles } from '#/library/titles/useHistoryOfAllTitles';
import type { MetadataRouteParams } from '#/ui/navigation/routes';
import { episodeProgress, initialSeason, seasonToContinue, titleEpisodes } from '../episodes/titleEpisodes';
import type { ShownTitle } from './titleLaunch';
import type { TitleState } from './titleStore';

/** Replaces the season name of an anime in the library with the show's name, once that is known. */
function useLibraryTitleCorrection(id: string, name: string, { trackingId, showName }: TitleState): void {
  const library = useLibraryStore();
  const savedTitle = useLibrary((state) => state.library.find(({ imdbId }) => imdbId === trackingId)?.title);
  const corrected = savedTitle === undefined ? undefined : libraryTitleCorrection(savedTitle, id, name, showName);
  useEffect(() => {
    if (trackingId && corrected) library.getState().setLibraryTitle(trackingId, corrected);
  }, [library, trackingId, corrected]);
}

const MINUTE_MS = 60_000;
/** Rounded down to the minute, since React requires the same value until `watchDay` reports a change. */
const clock = { getState: () => Math.floor(Date.now() / MINUTE_MS) * MINUTE_MS, subscribe: watchDay };

/** Combines a title's loaded data with the profile's progress. */
export function useShownTitle(
  { id, type, season: askedSeason }: MetadataRouteParams,
  meta: AddonMeta,
  state: TitleState,
): { title: ShownTitle; setSeason: (season: number) => void } {
  const { trackingId, serverMap, showName, lookupPending, mapPending } = state;
  const history = useHistoryOfAllTitles();
  const isMarkedWatched = useLibrary(({ library }) => library.find(({ imdbId }) => imdbId === trackingId)?.watched);
  const progress = episodeProgress(history, useWatchedIndexSet(), isMarkedWatched);
  const now = useStoreWhileVisible(clock, (minute) => minute);
  const episodes = titleEpisodes(meta.videos, { catalogId: id, titleImdbId: trackingId, serverMap });
  useLibraryTitleCorrection(id, meta.name, state);
  // Caches the film's year for its library card, since a card made from the history has no year.
  useEffect(() => {
    if (type === 'movie' && trackingId && titleYear(meta)) keepTitleMeta(trackingId, meta);
  }, [type, trackingId, meta]);

  const [season, setSeason] = useState(() => initialSeason(episodes, askedSeason));
  // Until the history and the episode map have loaded, the page moves to the season in which the profile continues.
  // Later changes don't move it.
  const [seeksEntry, setSeeksEntry] = useState(type === 'series' && askedSeason === undefined);
  const isHistoryComing = useLibrary(({ isLoading }) => seeksEntry && isLoading);
  const entry = seeksEntry ? seasonToContinue(episodes, history) : undefined;
  if (entry !== undefined && entry !== season) setSeason(entry);
  if (seeksEntry && !isHistoryComing && !lookupPending && !mapPending) setSeeksEntry(false);

  const [isSeasonChosen, setSeasonChosen] = useState(false);
  const historyTitle = historyTitleFor(id, meta.name, showName);
  const pickSeason = (picked: number) => {
    setSeeksEntry(false);
    // Ignores a season that is in the ratings, but not in the add-on's list.
    if (!episodes.seasons.has(picked)) return;
    setSeason(picked);
    setSeasonChosen(true);
  };
  return {
    title: {
      id,
      type,
      meta,
      trackingId,
      historyTitle,
      episodes,
      season,
      isSeasonChosen,
      history,
      progress,
      now,
      isMapping: lookupPending || mapPending,
    },
    setSeason: pickSeason,
  };
}
