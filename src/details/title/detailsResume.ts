import type { AddonMeta } from '#/addons/addonTypes';
import { announcedTime, formatPlayerTime } from '#/core/values/times';
import { t } from '#/i18n/messages';
import type { HistoryItem } from '#/library/history/historyItem';
import {
  isMovieRewatchResume,
  isStartedHistoryItem,
  WATCHED_PROGRESS_PERCENT,
} from '#/library/history/historyProgressRules';
import { isWatchedRow } from '#/library/history/watchedRule';
import { episodeDateLabel } from '../episodes/episodeLabels';

function isResumable(row: HistoryItem): boolean {
  if (isWatchedRow(row)) return isMovieRewatchResume(row);
  const { progress = 0, currentTime = 0 } = row;
  return progress > 0 && progress < WATCHED_PROGRESS_PERCENT && currentTime > 0 && isStartedHistoryItem(row);
}

/**
 * Returns a film's row, or the unfinished episode watched last. With null as `imdbId`, `history` must only have rows of
 * this title.
 */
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

export function playButtonLabel(
  row: HistoryItem | null | undefined,
  numbers?: { season?: number; episode?: number } | null,
): string {
  if (!row) return t('Play');
  const time = formatPlayerTime(row.currentTime ?? 0);
  const { season, episode } = numbers ?? {};
  if (season === undefined || episode === undefined) return t('Continue - {time}', { time });
  return t('Continue S{season}E{episode} - {time}', { season: String(season), episode: String(episode), time });
}

/** Replaces the Play label while there is nothing to play, as for a series that is out, but without listed episodes. */
export function unreleasedLabel({ released }: Pick<AddonMeta, 'released'>, now: number): string {
  const date = episodeDateLabel(released, now);
  if (!date) return t('Not out yet');
  return (announcedTime(released) ?? now) > now ? t('Coming {date}', { date }) : t('Nothing to play');
}
