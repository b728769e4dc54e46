import { getPosterUrl } from '#/cards/artwork/imageAddresses';
import { nextEpisodeKeyForHistory } from '#/library/episodes/episodeHelpers';
import type { HistoryItem } from '#/library/history/historyItem';
import { MIN_HISTORY_DURATION_SECONDS } from '#/library/history/historyProgressRules';
import type { PlayerRouteParams } from '#/ui/navigation/routes';
import type { PlayerIdentity } from '../usePlayerIdentity';
import type { EpisodeList } from './episodeList';

export interface FinishedInput {
  route: PlayerRouteParams;
  identity: Pick<PlayerIdentity, 'contentId' | 'trackingId' | 'season' | 'episode' | 'historyTitle' | 'episodeTitle'>;
  episodes: EpisodeList;
  duration: number;
  isClip: boolean;
  hasError: boolean;
  now: number;
}

/**
 * The history row that marks an episode as watched when the next one starts. Null if, for example, playback failed or
 * the file is too short for an episode.
 */
export function finishedHistoryRow({
  route,
  identity,
  episodes,
  duration,
  isClip,
  hasError,
  now,
}: FinishedInput): HistoryItem | null {
  const { contentId, trackingId, season, episode, historyTitle, episodeTitle } = identity;
  if (!trackingId || route.type !== 'series' || season === undefined || episode === undefined) return null;
  if (hasError || isClip || !Number.isFinite(duration) || duration < MIN_HISTORY_DURATION_SECONDS) return null;
  const inList = nextEpisodeKeyForHistory(episodes.sorted, episodes.index, episodes.context);
  const next = inList === undefined ? episodes.nextCour?.hit.key : inList;
  return {
    imdbId: trackingId,
    type: 'series',
    season,
    episode,
    progress: 100,
    duration,
    currentTime: duration,
    watchedAt: new Date(now).toISOString(),
    title: historyTitle,
    episodeTitle,
    poster: route.poster || getPosterUrl({ id: contentId }),
    ...(next !== undefined && { nextEp: next?.episode ?? null, nextSeas: next?.season ?? null }),
    isSeriesFinale: next === null,
    animeRef: route.anime,
  };
}
