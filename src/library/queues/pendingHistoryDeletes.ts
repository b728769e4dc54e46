import { isRecord } from '#/core/values/records';
import { parseTime } from '#/core/values/times';
import { isFinalFailure } from '../failureStatus';
import { isFinishedForCwRemove } from '../history/continueWatchingDismissals';
import { type HistoryItem, historyItemKey } from '../history/historyItem';

interface EpisodeId {
  season: number;
  episode: number;
}

/** A queued deletion of a title's, a season's or an episode's history rows. */
export interface HistoryDelete {
  imdbId: string;
  season?: number;
  episode?: number;
  /** Set for a film that was unmarked. Its row is then deleted even if it is finished. */
  isUnwatched?: true;
  /** Deletes only the episode's mark. The episode's progress on the backend stays. */
  isMark?: true;
  /** The deleted episodes, if the deletion is that of a whole series. */
  episodes?: readonly EpisodeId[];
  /** ISO time of the deletion. Rows that were watched later stay. */
  at?: string;
}

type Deletes = readonly HistoryDelete[];

const kindOf = ({ isUnwatched, isMark }: HistoryDelete) => (isUnwatched ? 'unwatched' : isMark ? 'mark' : '');
const keyOf = (entry: HistoryDelete) => `${historyItemKey(entry)} ${kindOf(entry)}`;

const newerOf = (a?: string, b?: string) => ((parseTime(a) ?? 0) > (parseTime(b) ?? 0) ? a : b);

/**
 * Adds deletions. A repeated deletion replaces the queued one and keeps the later time. For a series, the episodes of
 * both are listed, since the second deletion no longer finds the episodes of the first.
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
 * Takes accepted or cancelled deletions off the queue. If `cancelTitleDelete` has meanwhile split a title's deletion
 * into those of its episodes, these are removed too. A deletion that was queued again has another time, and stays.
 */
export function settleHistoryDeletes(deletes: Deletes, entries: Deletes): Deletes {
  const settled = new Set(entries.map((entry) => `${keyOf(entry)} ${entry.at}`));
  return deletes.filter(
    (entry) =>
      !deletionKeysFor(historyItemKey(entry)).some((key) => settled.has(`${key} ${kindOf(entry)} ${entry.at}`)),
  );
}

/**
 * The `entries` that still have to be sent. An episode may have been marked again since, or its deletion may have
 * reached the backend already.
 */
export function filterPendingDeletes(deletes: Deletes, entries: Deletes): Deletes {
  const queued = new Set(deletes.map((entry) => `${keyOf(entry)} ${entry.at}`));
  const isOfMark = ({ episode, isUnwatched }: HistoryDelete) => episode !== undefined || isUnwatched;
  return entries.filter((entry) => !isOfMark(entry) || queued.has(`${keyOf(entry)} ${entry.at}`));
}

/** The queued deletion of the row's whole title. */
export const titleDeleteOf = (deletes: Deletes, { imdbId }: HistoryItem): HistoryDelete | undefined =>
  deletes.find((entry) => keyOf(entry) === keyOf({ imdbId }));

/** Cancels a title's deletion, since the row is played again. The title's other episodes stay deleted. */
export function cancelTitleDelete(deletes: Deletes, entry: HistoryDelete, row: HistoryItem): Deletes {
  const { imdbId, at, episodes = [] } = entry;
  const others = episodes.filter(({ season, episode }) => season !== row.season || episode !== row.episode);
  return queueHistoryDeletes(
    deletes.filter((other) => other !== entry),
    others.map((episode) => ({ imdbId, ...episode, ...(at && { at }) })),
  );
}

/**
 * Removes deletions of episodes whose later save (`saved`) the backend has accepted. Some backends ignore when a
 * deletion was made, and would still delete the episode.
 */
export const withoutSuperseded = (deletes: Deletes, saved: readonly HistoryItem[]): Deletes => {
  const savedAt = new Map(saved.map((row) => [historyItemKey(row), parseTime(row.watchedAt) ?? 0]));
  const isSuperseded = (entry: HistoryDelete) =>
    entry.episode !== undefined &&
    !entry.isMark &&
    (savedAt.get(historyItemKey(entry)) ?? 0) > (parseTime(entry.at) ?? Number.POSITIVE_INFINITY);
  return deletes.some(isSuperseded) ? deletes.filter((entry) => !isSuperseded(entry)) : deletes;
};

/** The keys under which a deletion of the row may be queued: the row's own, and those of its season and title. */
export function deletionKeysFor(rowKey: string): string[] {
  const [, imdbId = '', season = '', episode = ''] = /^(.*):(\d*):(\d*)$/.exec(rowKey) ?? [];
  return [rowKey, `${imdbId}:${season}:`, `${imdbId}::${episode}`, `${imdbId}::`];
}

/**
 * Whether the row has to be sent again after the deletion `entry`. Some backends ignore when a deletion was made, and
 * also delete rows that were played later. A row that came from the backend is only sent again after the deletion of a
 * mark, since that deletion is sent even if the backend already has a later save.
 */
export function isPlayedSince(row: HistoryItem, entry: HistoryDelete): boolean {
  const isCovered = deletionKeysFor(historyItemKey(row)).includes(historyItemKey(entry));
  const isKept = entry.season === undefined && !entry.isUnwatched && isFinishedForCwRemove(row);
  const isOwn = row.updatedAt === undefined || entry.isMark === true;
  return isOwn && isCovered && !isKept && (parseTime(row.watchedAt) ?? 0) > (parseTime(entry.at) ?? 0);
}

export const isHistoryDeleteSettled = isFinalFailure(400, 404);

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
      ...(parseTime(at) !== undefined && { at: at as string }),
    },
  ];
}

export const parseHistoryDeletes = (value: unknown): Deletes =>
  Array.isArray(value) ? queueHistoryDeletes([], value.flatMap(readDelete)) : [];
