import { newestFirst } from '#/core/values/times';
import { bySeasonAndEpisode } from '#/library/episodes/markedHistoryRows';
import type { HistoryItem } from '#/library/history/historyItem';
import { isStartedHistoryItem } from '#/library/history/historyProgressRules';
import { isWatchedRow } from '#/library/history/watchedRule';

interface EntryPoint {
  season: number;
  episode: number;
}

type EpisodeRow = HistoryItem & { season: number; episode: number };

/**
 * Where someone stands in a series: in the episode they left last, else after the furthest they finished, whether or not
 * there is such an episode.
 */
export function detailsEntryPoint(history: readonly HistoryItem[], imdbId: string | null): EntryPoint | null {
  const rows = history.filter(
    (row): row is EpisodeRow =>
      row.imdbId === imdbId && row.type === 'series' && row.season != null && row.episode != null,
  );
  const inProgress = rows.filter((row) => !isWatchedRow(row) && (row.progress ?? 0) > 0 && isStartedHistoryItem(row));
  const [latest] = newestFirst(inProgress, (row) => row.watchedAt);
  if (latest) return { season: latest.season, episode: latest.episode };

  const furthest = rows.filter(isWatchedRow).sort(bySeasonAndEpisode).at(-1);
  if (!furthest) return null;
  // A row that says that nothing follows is as old as its date: many add-ons list an episode only once it is out.
  return {
    season: furthest.nextSeas ?? furthest.season,
    episode: furthest.nextEp ?? furthest.episode + 1,
  };
}
