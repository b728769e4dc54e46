import { newestFirst, timeOf } from '#/core/values/times';
import { type HistoryItem, historyItemKey } from '../history/historyItem';
import { isPushableHistoryItem } from '../history/historyProgressRules';
import { mergeHistoryItemWithLocalPlaybackCache } from '../history/historyWireBodies';
import { idsOfIndex, watchedKeyForRow } from '../history/watchedIndexRules';
import { isWatchedRow } from '../history/watchedRule';
import type { LibraryItem } from '../items/libraryItem';
import { type ChangedMarks, LIBRARY_MARKS, type LibraryMark, withMarksChanged } from '../items/libraryMarks';
import { isImdbTitleId, libraryRowTime } from '../items/libraryRowRules';
import { isSyncableLibraryType } from '../items/syncableLibraryItems';
import type { ProfileLists } from '../store/libraryLists';
import type { SnapshotData, SyncRevision } from './syncRecords';

/** How records stand on the account; null for one that is not there. */
export interface ServerChanges {
  titles: ReadonlyMap<string, LibraryItem | null>;
  rows: ReadonlyMap<string, HistoryItem | null>;
}

/** What the account knew of this device's doings when it was asked. */
export interface KnownRecords {
  /** Whether the account does not take what was done to it here. Until it does, the record stays as it is. */
  isRefused(record: string): boolean;
  hasTitle(imdbId: string): boolean;
  /** What of a title that it knows was changed here since. */
  changedMarks(imdbId: string): ChangedMarks | undefined;
  hasRow(rowKey: string): boolean;
  /**
   * While something plays, its row is saved every few seconds. Whether the account tells of the last of these saves
   * that it got from here, while the next one waits already.
   */
  isReplacing(rowKey: string, watchedAt: string): boolean;
}

/** The account may write null for the season and episode of a film; here they are absent. */
function withoutNullEpisode(row: HistoryItem): HistoryItem {
  if (row.season !== null && row.episode !== null) return row;
  const { season, episode, ...rest } = row;
  return { ...rest, ...(season != null && { season }), ...(episode != null && { episode }) };
}

const byKey = (rows: readonly HistoryItem[]) =>
  rows.map(withoutNullEpisode).map((row): [string, HistoryItem] => [historyItemKey(row), row]);
const byId = (titles: readonly LibraryItem[]) => titles.map((row): [string, LibraryItem] => [row.imdbId, row]);

/** Of several changes of a record the last one counts. */
export function changesOfRevisions(changes: readonly SyncRevision[]): ServerChanges {
  const titles = new Map<string, LibraryItem | null>();
  const rows = new Map<string, HistoryItem | null>();
  for (const { resource, resourceId, operation, data } of changes.toSorted((a, b) => a.revision - b.revision)) {
    const record = operation === 'delete' ? null : (data ?? null);
    if (resource === 'library') titles.set(resourceId, record as LibraryItem | null);
    if (resource === 'history') rows.set(resourceId, record && withoutNullEpisode(record as HistoryItem));
  }
  return { titles, rows };
}

/** A film's row has a key that ends in two colons. */
const watchedKeyOf = (rowKey: string) => rowKey.replace(/::$/, '');

/** Too short, or barely begun: the account never hears of it. */
const isOnlyHere = (row: HistoryItem) => row.updatedAt === undefined && !isPushableHistoryItem(row);

/** All that a profile has there. What the device has beyond it is gone. */
export function changesOfSnapshot(own: ProfileLists, { library = [], history = [] }: SnapshotData): ServerChanges {
  const onlyHere = new Set(own.history.filter(isOnlyHere).map(historyItemKey));
  const ownKeys = [...idsOfIndex(own.watchedIndex), ...own.history].map(historyItemKey);
  const gone = ownKeys.filter((key) => !onlyHere.has(key)).map((key): [string, null] => [key, null]);
  return {
    titles: new Map([...own.library.map(({ imdbId }): [string, null] => [imdbId, null]), ...byId(library)]),
    rows: new Map([...gone, ...byKey(history)]),
  };
}

/** The account may keep a title of another catalogue under a new id, and takes none of other kinds. */
const mayBeGone = ({ imdbId, type }: LibraryItem) => isImdbTitleId(imdbId) && isSyncableLibraryType(type);

const isSameTitle = (a: LibraryItem, b: LibraryItem): boolean =>
  libraryRowTime(a) === libraryRowTime(b) && LIBRARY_MARKS.every((mark) => a[mark] === b[mark]);

/** Not every account keeps when a title was marked as watched, and what that changed in a series. */
const withOwnMark = (title: LibraryItem, own: LibraryItem): LibraryItem =>
  title.watched && own.watched
    ? { ...title, watchedAt: title.watchedAt ?? own.watchedAt, seriesMark: title.seriesMark ?? own.seriesMark }
    : title;

/** An account may date a mark by when it hears of it. */
const MARK_TIME_ERROR_MS = 300_000;

/** Not every account keeps that an episode was only marked, and none has heard of a place that was marked before it was sent. */
function withOwnPlace(row: HistoryItem, own: HistoryItem | undefined): HistoryItem {
  const apart = Math.abs((timeOf(row.watchedAt) ?? 0) - (timeOf(own?.watchedAt) ?? 0));
  const isMark = row.isMark ?? (isWatchedRow(row) && apart <= MARK_TIME_ERROR_MS);
  return own?.isMark && isMark ? { ...row, isMark, placeBefore: row.placeBefore ?? own.placeBefore } : row;
}

/** Whether the account has what was changed here already, though its answer to that is still on its way. */
const hasEdits = (title: LibraryItem, own: LibraryItem, marks: readonly LibraryMark[]): boolean =>
  title.title === own.title && marks.every((mark) => (title[mark] ?? false) === (own[mark] ?? false));

/**
 * The profile's lists once the account has been heard. Each record is as the account has it, whatever its time, unless
 * something was done to it here that the account did not know of: then it stays, and the account decides when it knows.
 * `hasSkippedEdited` tells that it said something else of such a record, which has to be asked for again; `hasSkippedRefused`
 * the same of a record that it refuses.
 */
export function applyServerChanges(own: ProfileLists, { titles, rows }: ServerChanges, knownToServer: KnownRecords) {
  const library = new Map(byId(own.library));
  const history = new Map(byKey(own.history));
  const watched = new Set(own.watchedIndex);
  let hasSkippedEdited = false;
  let hasSkippedRefused = false;

  for (const [imdbId, received] of titles) {
    const before = library.get(imdbId);
    const title = received && before ? withOwnMark(received, before) : received;
    const isSame = title && before ? isSameTitle(title, before) : !title && !before;
    if (knownToServer.isRefused(imdbId)) {
      hasSkippedRefused ||= !isSame;
      continue;
    }
    const changed = knownToServer.changedMarks(imdbId);
    const marks = Object.keys(changed ?? {}) as LibraryMark[];
    if (!isSame && (!knownToServer.hasTitle(imdbId) || (changed && !title))) hasSkippedEdited = true;
    else if (title && before && changed && !hasEdits(title, before, marks)) {
      library.set(imdbId, withMarksChanged(before, marks, title, libraryRowTime));
      // It may have heard of the change and know a later one.
      hasSkippedEdited = true;
    } else if (title) {
      // The account has what was changed here, with an earlier date. The row keeps the later one, since the next edit
      // here is dated after it.
      const changedAt = Object.values(changed ?? {})
        .sort()
        .at(-1);
      const isOlder = changedAt && libraryRowTime(title) < (timeOf(changedAt) ?? 0);
      library.set(imdbId, isOlder ? { ...title, updatedAt: changedAt } : title);
    } else if (before && mayBeGone(before)) library.delete(imdbId);
  }
  for (const [key, row] of rows) {
    const before = history.get(key);
    const watchedKey = watchedKeyOf(key);
    const isSame = row ? row.watchedAt === before?.watchedAt : !before && !watched.has(watchedKey);
    if (knownToServer.isRefused(key)) {
      hasSkippedRefused ||= !isSame;
      continue;
    }
    if (!isSame && !knownToServer.hasRow(key)) {
      // While something plays, this happens again and again.
      if (!row || !knownToServer.isReplacing(key, row.watchedAt)) hasSkippedEdited = true;
      continue;
    }
    if (row) history.set(key, mergeHistoryItemWithLocalPlaybackCache(withOwnPlace(row, before), before));
    else history.delete(key);
    if (row && watchedKeyForRow(row)) watched.add(watchedKey);
    else watched.delete(watchedKey);
  }
  const lists = {
    library: newestFirst([...library.values()], ({ addedAt }) => addedAt),
    history: newestFirst([...history.values()], ({ watchedAt }) => watchedAt),
    watchedIndex: [...watched].sort(),
  };
  return { lists, hasSkippedEdited, hasSkippedRefused };
}
