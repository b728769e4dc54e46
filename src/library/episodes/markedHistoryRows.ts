import { parseNumber } from '#/core/values/numbers';
import { isoTime } from '#/core/values/times';
import type { HistoryItem } from '../history/historyItem';
import { DEFAULT_MARK_RUNTIME_SECONDS } from '../history/historyLimit';
import { calculateProgressPercent, historyDurationSeconds, resumeSecondsFor } from '../history/historyProgressRules';
import { mergeHistoryItemWithLocalPlaybackCache } from '../history/historyWireBodies';

export interface MarkedEpisode {
  season: number;
  episode: number;
  runtimeSeconds?: number;
  episodeTitle?: string;
  /** The next episode; null after the last one, absent if unknown. */
  next?: { season: number; episode: number } | null;
}

/** Episodes to mark, in IMDb's numbering. */
export interface MarkEpisodesRequest {
  imdbId: string;
  watched: boolean;
  /**
   * Earlier progress to restore when marks are removed. If set, the backend only deletes marks, not played progress.
   */
  earlierProgress?: readonly HistoryItem[];
  episodes: readonly MarkedEpisode[];
  title?: string;
  poster?: string;
}

type EpisodeNumbers = Pick<MarkedEpisode, 'season' | 'episode'>;

export const bySeasonAndEpisode = (a: EpisodeNumbers, b: EpisodeNumbers): number =>
  a.season - b.season || a.episode - b.episode;

/** Copies the row's progress, without the fields about the source, the backend and the whole series. */
export function savedProgressOf(row: HistoryItem): HistoryItem {
  const { imdbId, season, episode, currentTime, duration, watchedAt, episodeTitle, animeRef } = row;
  const { nextEp, nextSeas, isSeriesFinale, subtitleId, subtitleOffset, audioTrackId } = row;
  return {
    imdbId,
    season,
    episode,
    currentTime,
    duration,
    watchedAt,
    episodeTitle,
    animeRef,
    nextEp,
    nextSeas,
    isSeriesFinale,
    subtitleId,
    subtitleOffset,
    audioTrackId,
  };
}

/** The progress to restore when an episode's mark is removed: the progress made after the mark, or else before it. */
export function progressWithoutMark(
  { title, poster }: Pick<MarkEpisodesRequest, 'title' | 'poster'>,
  row: HistoryItem | undefined,
  covered?: HistoryItem,
): HistoryItem[] {
  const restored = row && resumeSecondsFor(row) !== undefined ? row : (row?.placeBefore ?? covered);
  if (!restored) return [];
  const progress = calculateProgressPercent(restored.currentTime ?? 0, historyDurationSeconds(restored));
  const left: HistoryItem = { ...savedProgressOf(restored), type: 'series', progress, title, poster };
  return [mergeHistoryItemWithLocalPlaybackCache(left, row)];
}

/**
 * Splits a request to unmark episodes in two: episodes that were only marked, whose earlier progress is restored, and
 * episodes that were played.
 */
export function splitMarkedAndPlayed(
  request: MarkEpisodesRequest,
  existingRow: (season: number, episode: number) => HistoryItem | undefined,
): MarkEpisodesRequest[] {
  if (request.watched || request.earlierProgress) return [request];
  const rowOf = ({ season, episode }: MarkedEpisode) => existingRow(season, episode);
  const marked = request.episodes.filter((entry) => rowOf(entry)?.isMark);
  const earlierProgress = marked.flatMap((entry) => progressWithoutMark(request, rowOf(entry)));
  const seen = request.episodes.filter((entry) => !marked.includes(entry));
  return [
    { ...request, episodes: marked, earlierProgress },
    { ...request, episodes: seen },
  ].filter(({ episodes }) => episodes.length > 0);
}

/** The history rows of marked episodes, in order. Each is dated a millisecond after the previous one. */
export function markedHistoryRows(
  { imdbId, title, poster }: MarkEpisodesRequest,
  episodes: readonly MarkedEpisode[],
  existingRow: (season: number, episode: number) => HistoryItem | undefined,
  now = Date.now(),
): HistoryItem[] {
  return episodes.toSorted(bySeasonAndEpisode).map((entry, position) => {
    const { season, episode, runtimeSeconds = 0, episodeTitle, next } = entry;
    const existing = existingRow(season, episode);
    const played = parseNumber(existing?.duration) ?? 0;
    const listed = Math.max(0, Math.round(runtimeSeconds));
    const duration = played > 0 ? played : listed || DEFAULT_MARK_RUNTIME_SECONDS;
    const row: HistoryItem = {
      imdbId,
      type: 'series',
      season,
      episode,
      progress: 100,
      isMark: true,
      ...(existing && { placeBefore: savedProgressOf(existing) }),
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
