import { numberOf } from '#/core/values/numbers';
import { isoTime } from '#/core/values/times';
import type { HistoryItem } from '../history/historyItem';
import { DEFAULT_MARK_RUNTIME_SECONDS } from '../history/historyLimit';
import { mergeHistoryItemWithLocalPlaybackCache } from '../history/historyWireBodies';

export interface MarkedEpisode {
  season: number;
  episode: number;
  runtimeSeconds?: number | undefined;
  episodeTitle?: string | undefined;
  /** The episode after it; null after the last one, absent while nobody knows. */
  next?: { season: number; episode: number } | null | undefined;
}

/** Episodes to mark, in IMDb's numbering. */
export interface MarkEpisodesRequest {
  /** The series. */
  imdbId: string;
  watched: boolean;
  /** Takes back marks alone: what the account knows to have been played stays. */
  isMark?: true | undefined;
  episodes: readonly MarkedEpisode[];
  title?: string | undefined;
  poster?: string | undefined;
}

type Position = Pick<MarkedEpisode, 'season' | 'episode'>;

export const bySeasonAndEpisode = (a: Position, b: Position): number => a.season - b.season || a.episode - b.episode;

/** The rows of episodes that were watched without this app, in their order. Later ones are newer by a moment. */
export function markedHistoryRows(
  { imdbId, title, poster }: MarkEpisodesRequest,
  episodes: readonly MarkedEpisode[],
  existingRow: (season: number, episode: number) => HistoryItem | undefined,
  now = Date.now(),
): HistoryItem[] {
  return episodes.toSorted(bySeasonAndEpisode).map((entry, position) => {
    const { season, episode, runtimeSeconds = 0, episodeTitle, next } = entry;
    const existing = existingRow(season, episode);
    const played = numberOf(existing?.duration) ?? 0;
    const listed = Math.max(0, Math.round(runtimeSeconds));
    const duration = played > 0 ? played : listed || DEFAULT_MARK_RUNTIME_SECONDS;
    const row: HistoryItem = {
      imdbId,
      type: 'series',
      season,
      episode,
      progress: 100,
      isMark: true,
      duration,
      currentTime: duration,
      watchedAt: isoTime(now + position),
      ...(title && { title }),
      ...(poster && { poster }),
      ...(episodeTitle && { episodeTitle }),
      ...(next !== undefined && { nextEp: next?.episode ?? null, nextSeas: next?.season ?? null }),
    };
    return mergeHistoryItemWithLocalPlaybackCache(row, existing);
  });
}
