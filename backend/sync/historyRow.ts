import { timeOf } from '../clock';

/** A film or episode as someone left it. A film's row has no season and episode at all. */
export interface HistoryRow {
  imdbId: string;
  type: 'movie' | 'series';
  season?: number;
  episode?: number;
  /** Percent. */
  progress: number;
  /** Where to go on. In something watched before and begun again it lies before `progressSeconds`. */
  currentTime: number;
  duration?: number;
  progressSeconds?: number;
  durationSeconds?: number;
  watchedAt: string;
  /**
   * When someone marked it as watched although it had been seen already. A deletion from before that, of which the
   * account hears later, leaves the row alone.
   */
  markedAt?: string;
  updatedAt: string;
  title: string | null;
  poster: string | null;
  /** Whether it counts as watched by a mark alone. Rows of earlier versions only tell if it does. */
  isMark?: boolean | undefined;
  /** What the mark covers: where it was left, and comes back to. */
  placeBefore?: HistoryRow | undefined;
  [field: string]: unknown;
}

export const WATCHED_RATIO = 0.945;
const BEGUN_PERCENT = 2;

export const rowKey = (imdbId: string, season?: number | null, episode?: number | null) =>
  `${imdbId}:${season ?? ''}:${episode ?? ''}`;

export const keyOf = ({ imdbId, season, episode }: Pick<HistoryRow, 'imdbId' | 'season' | 'episode'>) =>
  rowKey(imdbId, season, episode);

/** Epoch milliseconds. */
export const watchedTime = (row: HistoryRow | undefined) => timeOf(row?.watchedAt) ?? 0;

/** When it was last watched or marked. */
export const touchedTime = (row: HistoryRow) => Math.max(watchedTime(row), timeOf(row.markedAt) ?? 0);

export const isWatched = (row: HistoryRow) =>
  row.durationSeconds && row.progressSeconds !== undefined
    ? row.progressSeconds / row.durationSeconds >= WATCHED_RATIO
    : row.progress >= 95;

export function withoutMark(row: HistoryRow): HistoryRow {
  const { placeBefore: _, ...rest } = row;
  return { ...rest, isMark: false };
}

/** As far as it was played since it began to count as watched. */
export function asBegun(row: HistoryRow): HistoryRow {
  const { currentTime, duration = 1 } = row;
  const progress = (currentTime / duration) * 100;
  return { ...withoutMark(row), duration, progress, progressSeconds: currentTime, durationSeconds: duration };
}

/** Where something that counts as watched was left since. */
export function placeSince(row: HistoryRow): HistoryRow | undefined {
  const begun = asBegun(row);
  return begun.progress >= BEGUN_PERCENT && !isWatched(begun) ? begun : undefined;
}

/** What a mark on this row has to keep: where it was left, or what an earlier mark on it has kept. */
export function placeUnder(kept: HistoryRow | undefined): Pick<HistoryRow, 'placeBefore'> {
  const placeBefore = kept && !isWatched(kept) ? kept : kept?.placeBefore;
  return placeBefore ? { placeBefore } : {};
}
