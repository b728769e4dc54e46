import { useEffect, useState } from 'react';
import type { AddonMeta } from '#/addons/addonTypes';
import { useLibrary, useLibraryStore } from '#/library/LibraryProvider';
import { historyTitleFor, libraryTitleCorrection } from '#/library/titles/animeTitles';
import { keepTitleMeta } from '#/library/titles/titleMetaCache';
import { useWatchedIndexSet } from '#/library/titles/useFinishedTitles';
import { useHistoryOfAllTitles } from '#/library/titles/useHistoryOfAllTitles';
import type { MetadataRouteParams } from '#/ui/navigation/routes';
import { entrySeason, episodeProgress, openingSeason, titleEpisodes } from '../episodes/titleEpisodes';
import type { ShownTitle } from './titleLaunch';
import type { TitleState } from './titleStore';

/** An anime that was saved under the name of one of its seasons takes the show's name, once that is known. */
function useLibraryTitleCorrection(id: string, name: string, { trackingId, showName }: TitleState): void {
  const library = useLibraryStore();
  const savedTitle = useLibrary((state) => state.library.find(({ imdbId }) => imdbId === trackingId)?.title);
  const corrected = savedTitle === undefined ? undefined : libraryTitleCorrection(savedTitle, id, name, showName);
  useEffect(() => {
    if (trackingId && corrected) library.getState().setLibraryTitle(trackingId, corrected);
  }, [library, trackingId, corrected]);
}

/** What was loaded of a title, joined with what the profile has seen of it. */
export function useShownTitle(
  { id, type, season: askedSeason }: MetadataRouteParams,
  meta: AddonMeta,
  state: TitleState,
): { title: ShownTitle; setSeason: (season: number) => void } {
  const { trackingId, serverMap, showName, lookupPending, mapPending } = state;
  const history = useHistoryOfAllTitles();
  const isMarkedWatched = useLibrary(({ library }) => library.find(({ imdbId }) => imdbId === trackingId)?.watched);
  const progress = episodeProgress(history, useWatchedIndexSet(), isMarkedWatched);
  const episodes = titleEpisodes(meta.videos, { catalogId: id, titleImdbId: trackingId, serverMap });
  useLibraryTitleCorrection(id, meta.name, state);
  // Whoever watches the film finds it in the Library with its year, which the history does not know.
  useEffect(() => {
    if (type === 'movie' && trackingId) keepTitleMeta(trackingId, meta);
  }, [type, trackingId, meta]);

  const [season, setSeason] = useState(() => openingSeason(episodes, askedSeason));
  // The history or the episode map may come after the page, which moves to the profile's season until it has all of them.
  // What is seen or marked later moves nobody.
  const [seeksEntry, setSeeksEntry] = useState(type === 'series' && askedSeason === undefined);
  const isHistoryComing = useLibrary(({ isLoading }) => seeksEntry && isLoading);
  const entry = seeksEntry ? entrySeason(episodes, history) : undefined;
  if (entry !== undefined && entry !== season) setSeason(entry);
  if (seeksEntry && !isHistoryComing && !lookupPending && !mapPending) setSeeksEntry(false);

  const historyTitle = historyTitleFor(id, meta.name, showName);
  const pickSeason = (picked: number) => {
    setSeeksEntry(false);
    // A rating may be of a season that the add-on lacks.
    if (episodes.seasons.has(picked)) setSeason(picked);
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
      history,
      progress,
      isMapping: lookupPending || mapPending,
    },
    setSeason: pickSeason,
  };
}
