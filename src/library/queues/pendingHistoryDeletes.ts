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

const keyOf = (entry: HistoryDelete) => `${historyItemKey(entry)} ${entry.isUnwatched ?? ''}`;

/** Taking the same rows out again moves the time. */
export function queueHistoryDeletes(deletes: Deletes, entries: Deletes): Deletes {
  const queued = new Map<string, HistoryDelete>();
  for (const entry of [...deletes, ...entries]) {
    queued.delete(keyOf(entry));
    queued.set(keyOf(entry), entry);
  }
  return [...queued.values()];
}

/** Equal ones that were queued later stay. */
export function settleHistoryDeletes(deletes: Deletes, entries: Deletes): Deletes {
  const timedKeyOf = (entry: HistoryDelete) => `${keyOf(entry)} ${entry.at}`;
  const settled = new Set(entries.map(timedKeyOf));
  return deletes.filter((entry) => !settled.has(timedKeyOf(entry)));
}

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
  Array.isArray(value) ? queueHistoryDeletes([], value.flatMap(readDelete)) : [];
