import type { HistoryItem } from '../history/historyItem';
import { isEpisodeWatched, type WatchedIndex } from '../history/watchedIndexRules';
import { airedEpisodes } from './episodeHelpers';
import { isWhole } from './episodeIdMapping';
import { bySeasonAndEpisode, type MarkedEpisode } from './markedHistoryRows';

interface ListedEpisode {
  season?: number;
  episode?: number;
  released?: string;
}

interface SeenEpisodes {
  history: readonly HistoryItem[];
  watchedIndex: WatchedIndex;
}

/**
 * The episodes to change when a whole series is marked: all released ones, or all seen ones when it is unmarked.
 * Specials are only marked if the series has no other episodes.
 */
export function episodesToMark<Episode extends { season: number; episode: number; released?: string }>(
  listed: readonly Episode[],
  watched: boolean,
  isSeen: (episode: Episode) => boolean,
): Episode[] {
  if (!watched) return listed.filter(isSeen);
  const out = airedEpisodes(listed);
  const regular = out.filter(({ season }) => season !== 0);
  return regular.length > 0 ? regular : out;
}

/** The episodes to mark or unmark, from a plain list of a series' episodes. */
export function seriesEpisodesToMark(
  imdbId: string,
  watched: boolean,
  listed: readonly ListedEpisode[],
  { history, watchedIndex }: SeenEpisodes,
): MarkedEpisode[] {
  const index = new Set(watchedIndex);
  const isSeen = ({ season, episode }: MarkedEpisode) => {
    const row = history.find(
      (other) => other.imdbId === imdbId && other.season === season && other.episode === episode,
    );
    return (row?.progress ?? 0) > 0 || isEpisodeWatched(row, index, imdbId, season, episode);
  };
  // The backend refuses all marks if one is for an episode such as 2.5.
  const episodes = listed.flatMap(({ season, episode, released }) =>
    isWhole(season, 0) && isWhole(episode, 0) ? [{ season, episode, released }] : [],
  );
  const chosen = episodesToMark(episodes, watched, isSeen)
    .map(({ season, episode }) => ({ season, episode }))
    .sort(bySeasonAndEpisode);
  return chosen.map((entry, index) => ({ ...entry, ...(watched && { next: chosen[index + 1] ?? null }) }));
}
