import { parseNumber } from '#/core/values/numbers';
import { announcedTime, dayOfRelease } from '#/core/values/times';
import { durationCompact } from '#/i18n/durations';
import { dateText } from '#/i18n/localNames';
import { t } from '#/i18n/messages';
import type { HistoryItem } from '#/library/history/historyItem';
import { isStartedHistoryItem, STARTED_RATIO } from '#/library/history/historyProgressRules';
import { isWatchedRow } from '#/library/history/watchedRule';
import { WATCHED_RATIO } from '#/library/history/watchedThreshold';

export interface EpisodeViewState {
  state: 'watched' | 'rewatching' | 'inProgress' | 'notStarted';
  tick: boolean;
  /** Whether the still is darkened. */
  dim: boolean;
  /** Null hides the progress bar. */
  progressPct: number | null;
}

const WATCHED: EpisodeViewState = { state: 'watched', tick: true, dim: true, progressPct: null };
const NOT_STARTED: EpisodeViewState = { state: 'notStarted', tick: false, dim: false, progressPct: null };
const MIN_RATING_VOTES = 5;

/** Without a history row, `watchedInIndex` decides: the index of watched episodes is kept longer than the history. */
export function episodeViewState(row: HistoryItem | null | undefined, watchedInIndex: boolean): EpisodeViewState {
  if (!row) return watchedInIndex ? WATCHED : NOT_STARTED;
  if (!isWatchedRow(row)) {
    const progressPct = parseNumber(row.progress) ?? 0;
    const isStarted = progressPct > 0 && isStartedHistoryItem(row);
    return isStarted ? { state: 'inProgress', tick: false, dim: false, progressPct } : NOT_STARTED;
  }
  const duration = parseNumber(row.durationSeconds) ?? parseNumber(row.duration) ?? 0;
  const share = duration > 0 ? (parseNumber(row.currentTime) ?? 0) / duration : 0;
  if (share < STARTED_RATIO || share >= WATCHED_RATIO) return WATCHED;
  return { state: 'rewatching', tick: true, dim: false, progressPct: share * 100 };
}

/**
 * Whether a still may be a spoiler: the episode isn't started and comes after the last started one of its season.
 * `lastStartedIndex` is -1 if there is none.
 */
export const isSpoiler = (state: EpisodeViewState['state'], index: number, lastStartedIndex: number): boolean =>
  state === 'notStarted' && index > lastStartedIndex;

interface SeasonMark {
  kind: 'done' | 'part' | 'none';
  percent: number;
}

/** Unaired episodes don't count, so a season can be done without them. */
export function seasonMark(episodes: readonly { watched: boolean; unaired: boolean }[]): SeasonMark {
  const watched = episodes.filter((episode) => episode.watched).length;
  const counted = episodes.filter((episode) => episode.watched || !episode.unaired).length;
  if (watched === 0) return { kind: 'none', percent: 0 };
  if (counted <= watched) return { kind: 'done', percent: 100 };
  return { kind: 'part', percent: Math.round((watched * 100) / counted) };
}

export function episodeRatingLabel(rating?: number | null, votes?: number | null): string | null {
  return rating && rating > 0 && (votes ?? 0) >= MIN_RATING_VOTES ? rating.toFixed(1) : null;
}

export const episodeRuntimeLabel = (minutes?: number | null): string | null =>
  minutes && minutes > 0 ? durationCompact(minutes) : null;

/** Returns "3 Oct", "3 Oct 2023" or, for a future date, "Fri 3 Oct". The day is the same as in the calendar. */
export function episodeDateLabel(date: string | null | undefined, now: number): string | null {
  const at = announcedTime(date);
  if (at === undefined) return null;
  const day = dayOfRelease(date, at);
  const isThisYear = day.startsWith(String(new Date(now).getFullYear()));
  return dateText(day, { hasWeekday: at > now, hasYear: !isThisYear });
}

/** Season number for all videos without a season, such as a channel's. */
export const NO_SEASON = -1;

/** Regular seasons in ascending order, then the specials, then `NO_SEASON`. */
export const orderSeasons = (seasons: readonly number[]): number[] =>
  seasons.toSorted((a, b) => Math.min(b, 1) - Math.min(a, 1) || a - b);

export function seasonLabel(season: number): string {
  if (season === NO_SEASON) return t('Other');
  return season === 0 ? t('Specials') : t('Season {season}', { season: String(season) });
}
