import { newestFirst, timeOf } from '#/core/values/times';
import { type HistoryItem, historyItemKey } from '../history/historyItem';
import { mergeHistoryItemWithLocalPlaybackCache } from '../history/historyWireBodies';
import { applyRowsToKeys, type WatchedIndex, watchedKey } from '../history/watchedIndexRules';
import type { LibraryItem } from '../items/libraryItem';
import { deletedOnServer, isImdbTitleId, libraryRowTime, pickLibraryRow } from '../items/libraryRowRules';
import type { SyncRevision } from './syncRecords';

/** What a run of changes comes down to: for each record its last one. */
export interface RevisionDelta {
  libraryUpserts: readonly LibraryItem[];
  /** When each title was deleted, in epoch milliseconds by its id. */
  libraryDeletes: ReadonlyMap<string, number>;
  historyUpserts: readonly HistoryItem[];
  historyDeletes: ReadonlyMap<string, number>;
}

type Library = readonly LibraryItem[];
type History = readonly HistoryItem[];

/** Until when the device knows the account; 0 for not at all, as when it holds nothing. */
const cutoffOf = (deviceRows: readonly unknown[], lastSyncAt: string | null | undefined): number =>
  deviceRows.length > 0 ? (timeOf(lastSyncAt) ?? 0) : 0;

/** Whether the account had a row of the device as it stands here when it was asked. */
type IsKnown = (row: LibraryItem) => boolean;
const NONE_KNOWN: IsKnown = () => false;

/**
 * Every title of the account is taken, however long ago it was added: it may have reached the account only now. Only a row
 * that it has not heard of can stand against it.
 */
function joinTitles(deviceRows: Library, accountRows: Library, isKnown: IsKnown): Library {
  const rows = new Map(deviceRows.map((row) => [row.imdbId, row]));
  for (const row of accountRows) {
    const own = rows.get(row.imdbId);
    rows.set(row.imdbId, own && !isKnown(own) ? pickLibraryRow(own, row) : row);
  }
  return newestFirst([...rows.values()], ({ addedAt }) => addedAt);
}

/**
 * The device's titles with the account's whole library. When the account had heard of all that the device has
 * (`serverDeletesAllowed`), a title that it lacks was deleted elsewhere.
 */
export function mergeLibrary(
  deviceRows: Library,
  accountRows: Library,
  serverDeletesAllowed = false,
  isKnown = NONE_KNOWN,
): Library {
  const accountIds = new Set(accountRows.map(({ imdbId }) => imdbId));
  const kept = serverDeletesAllowed ? deviceRows.filter((row) => !deletedOnServer(row, accountIds)) : deviceRows;
  return joinTitles(kept, accountRows, isKnown);
}

/** The later save stays, and a tie goes to the second row. What only the other one knows of its source goes along. */
function newerHistoryRow(first: HistoryItem, second: HistoryItem): HistoryItem {
  const isFirst = (timeOf(first.watchedAt) ?? 0) > (timeOf(second.watchedAt) ?? 0);
  return isFirst
    ? mergeHistoryItemWithLocalPlaybackCache(first, second)
    : mergeHistoryItemWithLocalPlaybackCache(second, first);
}

/** What was saved here has no such time until it comes back. */
const isFromAccount = ({ updatedAt }: HistoryItem) => updatedAt !== undefined;

/**
 * Rows of the account join those of the device. What the account has heard of stands as it has it, also when that is
 * older: a later save may have been deleted since. Of the saves it has not heard of (`unconfirmedKeys`) the later one stays.
 */
function joinRows(deviceRows: History, accountRows: History, unconfirmedKeys: ReadonlySet<string>): History {
  const known = new Map(accountRows.map((row) => [historyItemKey(row), row]));
  const rows = new Map(known);
  for (const row of deviceRows) {
    const key = historyItemKey(row);
    const other = rows.get(key);
    if (!other) rows.set(key, row);
    else if (!known.has(key)) rows.set(key, newerHistoryRow(other, row));
    else if (!unconfirmedKeys.has(key) || isFromAccount(row)) {
      rows.set(key, mergeHistoryItemWithLocalPlaybackCache(other, row));
    } else rows.set(key, newerHistoryRow(row, other));
  }
  return newestFirst([...rows.values()], ({ watchedAt }) => watchedAt);
}

/**
 * The device's rows with the account's whole history. A row that the account lacks is new when it was saved after the
 * last look at the account, or when it has not heard of it; else it was deleted elsewhere.
 */
export function mergeHistory(
  deviceRows: History,
  accountRows: History,
  lastSyncAt: string | null | undefined,
  unconfirmedKeys: ReadonlySet<string> = new Set(),
): History {
  const cutoff = cutoffOf(deviceRows, lastSyncAt);
  const accountKeys = new Set(accountRows.map(historyItemKey));
  const isKept = (row: HistoryItem) => {
    const key = historyItemKey(row);
    return cutoff === 0 || accountKeys.has(key) || unconfirmedKeys.has(key) || (timeOf(row.watchedAt) ?? 0) > cutoff;
  };
  return joinRows(deviceRows.filter(isKept), accountRows, unconfirmedKeys);
}

export function reduceRevisions(changes: readonly SyncRevision[]): RevisionDelta {
  const last = { library: new Map<string, SyncRevision>(), history: new Map<string, SyncRevision>() };
  for (const change of [...changes].sort((a, b) => a.revision - b.revision)) {
    if (change.resource !== 'library' && change.resource !== 'history') continue;
    const ofResource = last[change.resource];
    ofResource.delete(change.resourceId);
    ofResource.set(change.resourceId, change);
  }
  const isDelete = ({ operation, data }: SyncRevision) => operation === 'delete' || !data;
  const upserts = (of: Map<string, SyncRevision>) =>
    [...of.values()].filter((change) => !isDelete(change)).map(({ data }) => data);
  const deletes = (of: Map<string, SyncRevision>) =>
    new Map(
      [...of.values()]
        .filter(isDelete)
        .map(({ resourceId, changedAt }) => [resourceId, timeOf(changedAt) ?? Number.POSITIVE_INFINITY]),
    );
  return {
    libraryUpserts: upserts(last.library) as LibraryItem[],
    libraryDeletes: deletes(last.library),
    historyUpserts: upserts(last.history) as HistoryItem[],
    historyDeletes: deletes(last.history),
  };
}

export const isEmptyDelta = (delta: RevisionDelta): boolean =>
  delta.libraryUpserts.length + delta.historyUpserts.length + delta.libraryDeletes.size + delta.historyDeletes.size ===
  0;

/**
 * Of a deletion elsewhere and a change here that the account has not heard of the later one stands, as it does there.
 * Titles with another id than IMDb's are never taken away: the account may keep them under a new one.
 */
export function applyLibraryDelta(
  deviceRows: Library,
  { libraryUpserts, libraryDeletes }: RevisionDelta,
  isKnown = NONE_KNOWN,
): Library {
  const isDeleted = (row: LibraryItem) => {
    const deletedAt = isImdbTitleId(row.imdbId) ? libraryDeletes.get(row.imdbId) : undefined;
    return deletedAt !== undefined && (isKnown(row) || libraryRowTime(row) <= deletedAt);
  };
  return joinTitles(
    deviceRows.filter((row) => !isDeleted(row)),
    libraryUpserts,
    isKnown,
  );
}

export function isDeletedBy({ historyDeletes }: RevisionDelta, row: HistoryItem): boolean {
  const deletedAt = historyDeletes.get(historyItemKey(row));
  return deletedAt !== undefined && (isFromAccount(row) || (timeOf(row.watchedAt) ?? 0) <= deletedAt);
}

/**
 * Like titles: a row that was saved after its deletion elsewhere stays, and so does one that waits to be sent. One that
 * was accepted a moment ago does not: a deletion comes only once, and a save that the account took after it comes again.
 */
export function applyHistoryDelta(
  deviceRows: History,
  delta: RevisionDelta,
  queuedKeys: ReadonlySet<string> = new Set(),
  unconfirmedKeys = queuedKeys,
): History {
  const kept = deviceRows.filter((row) => queuedKeys.has(historyItemKey(row)) || !isDeletedBy(delta, row));
  return joinRows(kept, delta.historyUpserts, unconfirmedKeys);
}

/** Ends with the merged history, so that the index agrees with every row that the device holds, whichever side won. */
export function applyIndexDelta(index: WatchedIndex, delta: RevisionDelta, mergedHistory: History): WatchedIndex {
  const keys = new Set(index);
  for (const key of delta.historyDeletes.keys()) {
    const [imdbId, season, episode] = key.split(':');
    if (!imdbId || !season !== !episode) continue;
    keys.delete(season && episode ? watchedKey(imdbId, Number(season), Number(episode)) : imdbId);
  }
  applyRowsToKeys(keys, delta.historyUpserts);
  applyRowsToKeys(keys, mergedHistory);
  return [...keys].sort();
}
