import { t } from '#/i18n/messages';
import type { HistoryItem } from '#/library/history/historyItem';
import {
  isMovieRewatchResume,
  isStartedHistoryItem,
  WATCHED_PROGRESS_PERCENT,
} from '#/library/history/historyProgressRules';
import { isWatchedRow } from '#/library/history/watchedRule';

function isResumable(row: HistoryItem): boolean {
  if (isWatchedRow(row)) return isMovieRewatchResume(row);
  const { progress = 0, currentTime = 0 } = row;
  return progress > 0 && progress < WATCHED_PROGRESS_PERCENT && currentTime > 0 && isStartedHistoryItem(row);
}

/** A film's own row, or the unfinished episode that was watched last. Without an id every row counts. */
export function resumeTargetFor(
  history: readonly HistoryItem[],
  imdbId: string | null,
  isMovie: boolean,
): HistoryItem | null {
  const rows = history.filter((row) => (imdbId === null || row.imdbId === imdbId) && isResumable(row));
  if (isMovie) return rows.find(({ season }) => season == null) ?? null;
  return rows
    .filter(({ season, episode }) => season != null && episode != null)
    .reduce<HistoryItem | null>(
      (last, row) => (!last || (row.watchedAt ?? '') > (last.watchedAt ?? '') ? row : last),
      null,
    );
}

/** "12:00", "1:02:05" */
export function formatResumeTime(seconds: number | undefined): string {
  const whole = Number.isFinite(seconds) ? Math.max(0, Math.floor(Number(seconds))) : 0;
  const twoDigits = (number: number) => String(number).padStart(2, '0');
  const hours = Math.floor(whole / 3600);
  const minutes = Math.floor((whole % 3600) / 60);
  return `${hours > 0 ? `${hours}:${twoDigits(minutes)}` : minutes}:${twoDigits(whole % 60)}`;
}

export function playButtonLabel(
  row: HistoryItem | null | undefined,
  numbers?: { season?: number | undefined; episode?: number | undefined } | null,
): string {
  if (!row) return t('~zpz1xc');
  const time = formatResumeTime(row.currentTime);
  const { season, episode } = numbers ?? {};
  if (season === undefined || episode === undefined) return t('~3yg3te', { time });
  return t('~17x0jqa', { season: String(season), episode: String(episode), time });
}
