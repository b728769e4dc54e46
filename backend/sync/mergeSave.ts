import { WATCHED_RATIO } from '../../src/library/history/watchedThreshold';
import { parseTime } from '../clock';
import { httpError } from '../http/httpError';
import { type HistoryRow, isWatched, keyOf, progressBeforeMark } from './historyRow';
import type { HistorySave } from './syncBodies';

function titleOf({ imdbId, mediaType: type, season, episode }: HistorySave) {
  if (type === 'movie') return { imdbId, type };
  if (season == null || episode == null) throw httpError(400, 'seriesHistoryRequiresSeasonAndEpisode');
  return { imdbId, type, season, episode };
}

export const keyOfSave = (body: HistorySave) => keyOf(titleOf(body));

/** Merges a device's save into the stored row `before`. */
export function mergeSave(body: HistorySave, before: HistoryRow | undefined, now: string): HistoryRow {
  const durationSeconds = Math.max(1, body.durationSeconds ?? 1);
  const progressSeconds = Math.min(durationSeconds, Math.max(0, body.progressSeconds ?? 0));
  const currentTime = body.currentTime ?? progressSeconds;
  // A title that was marked as watched stays marked if only a part of it is played.
  const isStillMark = before?.isMark === true && currentTime / durationSeconds < WATCHED_RATIO;
  const isMark = body.isMark === true || isStillMark;
  const knowsNext = 'nextEp' in body || body.isSeriesFinale === true || !before;
  const next = knowsNext ? body : before;
  const animeRef = body.animeRef
    ? `${body.animeRef.ns}:${body.animeRef.id}:${body.animeRef.episode}`
    : before?.animeRef;
  const row: HistoryRow = {
    ...titleOf(body),
    progress: (progressSeconds / durationSeconds) * 100,
    currentTime,
    duration: durationSeconds,
    progressSeconds,
    durationSeconds,
    watchedAt: parseTime(body.clientUpdatedAt) === undefined ? now : body.clientUpdatedAt,
    updatedAt: now,
    title: body.title || (before?.title ?? null),
    poster: body.poster || (before?.poster ?? null),
    episodeTitle: body.episodeTitle || (before?.episodeTitle ?? null),
    ...('nextEp' in next && { nextEp: next.nextEp, nextSeas: next.nextSeas ?? null }),
    isSeriesFinale: next.isSeriesFinale === true,
    isMark,
    ...(isMark && progressBeforeMark(before)),
    animeRef,
  };
  for (const field of ['subtitleId', 'subtitleOffset', 'audioTrackId'] as const) {
    if (body[field] !== undefined && body[field] !== null) row[field] = body[field];
  }
  if (!before || !isWatched(before) || isWatched(row)) return row;
  // Starting a watched title again does not make it unwatched.
  return {
    ...row,
    progress: before.progress,
    duration: Math.max(before.duration ?? 0, durationSeconds),
    progressSeconds: before.progressSeconds,
    durationSeconds: before.durationSeconds,
  };
}
