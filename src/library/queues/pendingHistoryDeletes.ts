import { timeOf } from '#/core/values/times';
import { settledBy } from '../failureStatus';
import { historyItemKey } from '../history/historyItem';

/** Rows taken out of the history that the account does not know about yet: a title's, a season's or one episode's. */
export interface HistoryDelete {
  imdbId: string;
  season?: number;
  episode?: number;
  /** A film that is no longer watched. Without this only an unfinished one is taken out. */
  isUnwatched?: true;
  /** ISO: when they were taken out. What was watched later stays. */
  at?: string;
}

type Deletes = readonly HistoryDelete[];

const isSame = (a: HistoryDelete, b: HistoryDelete) =>
  historyItemKey(a) === historyItemKey(b) && a.isUnwatched === b.isUnwatched;

/** Taking the same rows out again moves the time. */
export const queueHistoryDelete = (deletes: Deletes, entry: HistoryDelete): Deletes => [
  ...deletes.filter((other) => !isSame(other, entry)),
  entry,
];

/** An equal one that was queued later stays. */
export const settleHistoryDelete = (deletes: Deletes, entry: HistoryDelete): Deletes =>
  deletes.filter((other) => !isSame(other, entry) || other.at !== entry.at);

/** The keys under which a deletion of the row may be queued: the row's own, and those of its season and title. */
export function keysCovering(rowKey: string): string[] {
  const [, imdbId = '', season = '', episode = ''] = /^(.*):(\d*):(\d*)$/.exec(rowKey) ?? [];
  return [rowKey, `${imdbId}:${season}:`, `${imdbId}::${episode}`, `${imdbId}::`];
}

export const isHistoryDeleteSettled = settledBy(404, 400);

function readDelete(value: unknown): HistoryDelete[] {
  const { imdbId, season, episode, isUnwatched, at } = (value ?? {}) as Record<string, unknown>;
  const isNumberOrAbsent = (part: unknown) => part === undefined || typeof part === 'number';
  if (typeof imdbId !== 'string' || !imdbId || !isNumberOrAbsent(season) || !isNumberOrAbsent(episode)) return [];
  return [
    {
      imdbId,
      ...(typeof season === 'number' && { season }),
      ...(typeof episode === 'number' && { episode }),
      ...(isUnwatched === true && { isUnwatched }),
      ...(timeOf(at) !== undefined && { at: at as string }),
    },
  ];
}

export const parseHistoryDeletes = (value: unknown): Deletes =>
  Array.isArray(value) ? value.flatMap(readDelete).reduce<Deletes>(queueHistoryDelete, []) : [];
