import type { HistoryItem } from '../history/historyItem';
import { isEpisodeWatched, type WatchedIndex } from '../history/watchedIndexRules';
import { hasAired } from './episodeHelpers';
import { bySeasonAndEpisode, type MarkedEpisode } from './markedHistoryRows';

interface ListedEpisode {
  season?: number | undefined;
  episode?: number | undefined;
  released?: string | undefined;
}

interface SeenEpisodes {
  history: readonly HistoryItem[];
  watchedIndex: WatchedIndex;
}

/** What to mark with a whole series: all of its regular episodes that are out, or all that was seen of it. */
export function seriesMarks(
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
  const chosen = listed
    .flatMap(({ season, episode, released }) =>
      season === undefined || episode === undefined || !hasAired({ released }) ? [] : [{ season, episode }],
    )
    .filter((entry) => (watched ? entry.season > 0 : isSeen(entry)))
    .sort(bySeasonAndEpisode);
  return chosen.map((entry, place) => ({ ...entry, ...(watched && { next: chosen[place + 1] ?? null }) }));
}
