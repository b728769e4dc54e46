import { isRecord } from '#/core/values/records';
import { timeOf } from '#/core/values/times';
import { settledBy } from '../failureStatus';
import { isFinishedForCwRemove } from '../history/continueWatchingDismissals';
import { type HistoryItem, historyItemKey } from '../history/historyItem';

interface EpisodeId {
  season: number;
  episode: number;
}

/** Rows taken out of the history that the account does not know about yet: a title's, a season's or one episode's. */
export interface HistoryDelete {
  imdbId: string;
  season?: number;
  episode?: number;
  /** A film that is no longer watched. Without this only an unfinished one is taken out. */
  isUnwatched?: true;
  /** An episode that is no longer marked as watched. What the account knows to have been played stays. */
  isMark?: true;
  /** Of a whole series, the episodes that were taken out here. */
  episodes?: readonly EpisodeId[];
  /** ISO: when they were taken out. What was watched later stays. */
  at?: string;
}

type Deletes = readonly HistoryDelete[];

const kindOf = ({ isUnwatched, isMark }: HistoryDelete) => (isUnwatched ? 'unwatched' : isMark ? 'mark' : '');
const keyOf = (entry: HistoryDelete) => `${historyItemKey(entry)} ${kindOf(entry)}`;

const newerOf = (a?: string, b?: string) => ((timeOf(a) ?? 0) > (timeOf(b) ?? 0) ? a : b);

/**
 * What is taken out a second time is one deletion with the later time. That of a series names the episodes of both
 * times, as those of the first were no longer there at the second.
 */
export function queueHistoryDeletes(deletes: Deletes, entries: Deletes): Deletes {
  const queued = new Map<string, HistoryDelete>();
  for (const entry of [...deletes, ...entries]) {
    const before = queued.get(keyOf(entry));
    queued.delete(keyOf(entry));
    const at = newerOf(before?.at, entry.at);
    const episodes = before?.episodes && [...before.episodes, ...(entry.episodes ?? [])];
    queued.set(keyOf(entry), { ...entry, ...(at && { at }), ...(episodes && { episodes }) });
  }
  return [...queued.values()];
}

/**
 * Without those that the account has taken. One of a whole title may have become several meanwhile, since an episode
 * was played again (`cancelTitleDelete`): these go too. The same deletion with another time stays.
 */
export function settleHistoryDeletes(deletes: Deletes, entries: Deletes): Deletes {
  const settled = new Set(entries.map((entry) => `${keyOf(entry)} ${entry.at}`));
  return deletes.filter(
    (entry) => !keysCovering(historyItemKey(entry)).some((key) => settled.has(`${key} ${kindOf(entry)} ${entry.at}`)),
  );
}

/**
 * Those of `entries` that must still be sent when their turn comes. An episode may have been marked again since, or its
 * deletion may have reached the account already.
 */
export function stillDue(deletes: Deletes, entries: Deletes): Deletes {
  const queued = new Set(deletes.map((entry) => `${keyOf(entry)} ${entry.at}`));
  const isOfMark = ({ episode, isUnwatched }: HistoryDelete) => episode !== undefined || isUnwatched;
  return entries.filter((entry) => !isOfMark(entry) || queued.has(`${keyOf(entry)} ${entry.at}`));
}

/** The deletion of the title that the row belongs to. */
export const titleDeleteOf = (deletes: Deletes, { imdbId }: HistoryItem): HistoryDelete | undefined =>
  deletes.find((entry) => keyOf(entry) === keyOf({ imdbId }));

/** Once the row is played again. Other episodes that went with the title stay deleted. */
export function cancelTitleDelete(deletes: Deletes, entry: HistoryDelete, row: HistoryItem): Deletes {
  const { imdbId, at, episodes = [] } = entry;
  const others = episodes.filter(({ season, episode }) => season !== row.season || episode !== row.episode);
  return queueHistoryDeletes(
    deletes.filter((other) => other !== entry),
    others.map((episode) => ({ imdbId, ...episode, ...(at && { at }) })),
  );
}

/**
 * Without deletions of episodes that were played again, once the account has taken the save of that. One that knows
 * nothing of times would delete the episode all the same.
 */
export const withoutOvertaken = (deletes: Deletes, saved: readonly HistoryItem[]): Deletes => {
  const savedAt = new Map(saved.map((row) => [historyItemKey(row), timeOf(row.watchedAt) ?? 0]));
  const isOvertaken = (entry: HistoryDelete) =>
    entry.episode !== undefined &&
    !entry.isMark &&
    (savedAt.get(historyItemKey(entry)) ?? 0) > (timeOf(entry.at) ?? Number.POSITIVE_INFINITY);
  return deletes.some(isOvertaken) ? deletes.filter((entry) => !isOvertaken(entry)) : deletes;
};

/** The keys under which a deletion of the row may be queued: the row's own, and those of its season and title. */
export function keysCovering(rowKey: string): string[] {
  const [, imdbId = '', season = '', episode = ''] = /^(.*):(\d*):(\d*)$/.exec(rowKey) ?? [];
  return [rowKey, `${imdbId}:${season}:`, `${imdbId}::${episode}`, `${imdbId}::`];
}

/**
 * Whether an account that knows nothing of times would delete the row too, though it was played here later. One that came
 * from the account is the account's matter, but for marks: those are taken back after a later save too.
 */
export function isPlayedSince(row: HistoryItem, entry: HistoryDelete): boolean {
  const isCovered = keysCovering(historyItemKey(row)).includes(historyItemKey(entry));
  const isKept = entry.season === undefined && !entry.isUnwatched && isFinishedForCwRemove(row);
  const isOwn = row.updatedAt === undefined || entry.isMark === true;
  return isOwn && isCovered && !isKept && (timeOf(row.watchedAt) ?? 0) > (timeOf(entry.at) ?? 0);
}

export const isHistoryDeleteSettled = settledBy(400, 404);

const isEpisodeId = (value: unknown): value is EpisodeId =>
  isRecord(value) && typeof value.season === 'number' && typeof value.episode === 'number';

function readDelete(value: unknown): HistoryDelete[] {
  const { imdbId, season, episode, isUnwatched, isMark, episodes, at } = (value ?? {}) as Record<string, unknown>;
  const isNumberOrAbsent = (part: unknown) => part === undefined || typeof part === 'number';
  if (typeof imdbId !== 'string' || !imdbId || !isNumberOrAbsent(season) || !isNumberOrAbsent(episode)) return [];
  return [
    {
      imdbId,
      ...(typeof season === 'number' && { season }),
      ...(typeof episode === 'number' && { episode }),
      ...(isUnwatched === true && { isUnwatched }),
      ...(isMark === true && { isMark }),
      ...(Array.isArray(episodes) && { episodes: episodes.filter(isEpisodeId) }),
      ...(timeOf(at) !== undefined && { at: at as string }),
    },
  ];
}

export const parseHistoryDeletes = (value: unknown): Deletes =>
  Array.isArray(value) ? queueHistoryDeletes([], value.flatMap(readDelete)) : [];
