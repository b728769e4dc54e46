import { timeOf } from '#/core/values/times';
import { settledBy } from '../failureStatus';
import { isFinishedForCwRemove } from '../history/continueWatchingDismissals';
import type { HistoryItem } from '../history/historyItem';

/** Rows taken out of the history that the account does not know about yet: a title's, a season's or one episode's. */
export interface HistoryDelete {
  imdbId: string;
  season?: number;
  episode?: number;
  /** ISO: when they were taken out. What was watched later stays. */
  at?: string;
}

type Deletes = readonly HistoryDelete[];
type RowId = Pick<HistoryItem, 'imdbId' | 'season' | 'episode'>;

export function deleteCovers({ imdbId, season, episode }: HistoryDelete, row: RowId): boolean {
  return (
    imdbId === row.imdbId &&
    (season === undefined || season === row.season) &&
    (episode === undefined || episode === row.episode)
  );
}

const isSame = (a: HistoryDelete, b: HistoryDelete) =>
  a.imdbId === b.imdbId && a.season === b.season && a.episode === b.episode;

/** Taking the same rows out again moves the time. */
export const queueHistoryDelete = (deletes: Deletes, entry: HistoryDelete): Deletes => [
  ...deletes.filter((other) => !isSame(other, entry)),
  entry,
];

/** An equal one that was queued later stays. */
export const settleHistoryDelete = (deletes: Deletes, entry: HistoryDelete): Deletes =>
  deletes.filter((other) => !isSame(other, entry) || other.at !== entry.at);

/** For a row that is written anew: what was to be deleted before must not take it along. */
export const cancelHistoryDeletesFor = (deletes: Deletes, row: RowId): Deletes =>
  deletes.filter((entry) => !deleteCovers(entry, row));

/** One of a whole title leaves finished rows alone, since what was watched stays watched, and all leave later rows. */
function takesOut(entry: HistoryDelete, row: HistoryItem): boolean {
  const isWholeTitle = entry.season === undefined && entry.episode === undefined;
  const isLater = (timeOf(row.watchedAt) ?? 0) > (timeOf(entry.at) ?? Number.POSITIVE_INFINITY);
  return deleteCovers(entry, row) && !isLater && !(isWholeTitle && isFinishedForCwRemove(row));
}

/** The account's rows as they will be once it has heard of the deletes. */
export const withoutPendingDeletes = (rows: readonly HistoryItem[], deletes: Deletes): readonly HistoryItem[] =>
  deletes.length === 0 ? rows : rows.filter((row) => !deletes.some((entry) => takesOut(entry, row)));

export const isHistoryDeleteSettled = settledBy(404, 400);

function readDelete(value: unknown): HistoryDelete[] {
  const { imdbId, season, episode, at } = (value ?? {}) as Record<string, unknown>;
  const isNumberOrAbsent = (part: unknown) => part === undefined || typeof part === 'number';
  if (typeof imdbId !== 'string' || !imdbId || !isNumberOrAbsent(season) || !isNumberOrAbsent(episode)) return [];
  return [
    {
      imdbId,
      ...(typeof season === 'number' && { season }),
      ...(typeof episode === 'number' && { episode }),
      ...(timeOf(at) !== undefined && { at: at as string }),
    },
  ];
}

export const parseHistoryDeletes = (value: unknown): Deletes =>
  Array.isArray(value) ? value.flatMap(readDelete).reduce<Deletes>(queueHistoryDelete, []) : [];
