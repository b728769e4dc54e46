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
 * Returns the episode with which a profile continues a series: the last unfinished one, else the one after the furthest
 * watched episode, which may not exist.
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
  // If the row has no next episode, one is assumed: many add-ons list an episode only once it is released, which may
  // have happened since the row was saved.
  return {
    season: furthest.nextSeas ?? furthest.season,
    episode: furthest.nextEp ?? furthest.episode + 1,
  };
}
