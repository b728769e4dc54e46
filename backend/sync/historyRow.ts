import { isWatchedAt } from '../../src/library/history/watchedThreshold';
import { parseTime } from '../clock';

/** How far a film or episode was watched. Films have no `season` and `episode`. */
export interface HistoryRow {
  imdbId: string;
  type: 'movie' | 'series';
  season?: number;
  episode?: number;
  /** Percent. */
  progress: number;
  /** Resume position in seconds. Less than `progressSeconds` if a watched title was started again. */
  currentTime: number;
  duration?: number;
  progressSeconds?: number;
  durationSeconds?: number;
  watchedAt: string;
  /** When a watched title was marked as watched again. Deletions with an earlier date are ignored. */
  markedAt?: string;
  updatedAt: string;
  title: string | null;
  poster: string | null;
  /** Whether the title counts as watched only because of a mark. Earlier versions omitted it if false. */
  isMark?: boolean;
  /** The unfinished row that the mark replaced. Removing the mark restores it. */
  placeBefore?: HistoryRow;
  [field: string]: unknown;
}

const BEGUN_PERCENT = 2;

export const rowKey = (imdbId: string, season?: number | null, episode?: number | null) =>
  `${imdbId}:${season ?? ''}:${episode ?? ''}`;

export const keyOf = ({ imdbId, season, episode }: Pick<HistoryRow, 'imdbId' | 'season' | 'episode'>) =>
  rowKey(imdbId, season, episode);

/** Epoch milliseconds. */
export const watchedTime = (row: HistoryRow | undefined) => parseTime(row?.watchedAt) ?? 0;

export const touchedTime = (row: HistoryRow) => Math.max(watchedTime(row), parseTime(row.markedAt) ?? 0);

export const isWatched = ({ progressSeconds, durationSeconds, progress }: HistoryRow): boolean =>
  isWatchedAt(progressSeconds, durationSeconds, progress) === true;

export function withoutMark(row: HistoryRow): HistoryRow {
  const { placeBefore: _, ...rest } = row;
  return { ...rest, isMark: false };
}

/** The row as if the title had not been watched before: its resume position becomes its progress. */
export function withResumeProgress(row: HistoryRow): HistoryRow {
  const { currentTime, duration = 1 } = row;
  const progress = (currentTime / duration) * 100;
  return { ...withoutMark(row), duration, progress, progressSeconds: currentTime, durationSeconds: duration };
}

/** If a watched title was started again, returns its row as an unfinished one with the new position. */
export function unfinishedRewatch(row: HistoryRow): HistoryRow | undefined {
  const begun = withResumeProgress(row);
  return begun.progress >= BEGUN_PERCENT && !isWatched(begun) ? begun : undefined;
}

/** What removing a new mark will restore: `kept` if it is unfinished, else the row that an earlier mark has stored. */
export function progressBeforeMark(kept: HistoryRow | undefined): Pick<HistoryRow, 'placeBefore'> {
  const placeBefore = kept && !isWatched(kept) ? kept : kept?.placeBefore;
  return placeBefore ? { placeBefore } : {};
}
