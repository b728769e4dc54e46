import { newestFirst, parseTime } from '#/core/values/times';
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

/** Records as the backend has them, by key; null for one that it doesn't have. */
export interface ServerChanges {
  titles: ReadonlyMap<string, LibraryItem | null>;
  rows: ReadonlyMap<string, HistoryItem | null>;
}

/** What the backend knew of this device's edits when its changes were requested. */
export interface LocalEditState {
  /** Whether the backend refuses an edit of the record. Until it accepts the edit, the local record stays. */
  isRefused(record: string): boolean;
  hasTitle(imdbId: string): boolean;
  /** The title's marks with unsent edits. */
  changedMarks(imdbId: string): ChangedMarks | undefined;
  hasRow(rowKey: string): boolean;
  /**
   * Whether the received row is this device's own last save, and the next save is already queued. This is usual during
   * playback, which saves every few seconds.
   */
  isReplacing(rowKey: string, watchedAt: string): boolean;
}

/** The backend may send null for a film's season and episode. Local rows omit them. */
function withoutNullEpisode(row: HistoryItem): HistoryItem {
  if (row.season !== null && row.episode !== null) return row;
  const { season, episode, ...rest } = row;
  return { ...rest, ...(season != null && { season }), ...(episode != null && { episode }) };
}

const byKey = (rows: readonly HistoryItem[]) =>
  rows.map(withoutNullEpisode).map((row): [string, HistoryItem] => [historyItemKey(row), row]);
const byId = (titles: readonly LibraryItem[]) => titles.map((row): [string, LibraryItem] => [row.imdbId, row]);

/** If a record has several changes, the last one counts. */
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

/** Row keys of films end in "::", which their watched keys lack. */
const watchedKeyOf = (rowKey: string) => rowKey.replace(/::$/, '');

/** Whether the row was never sent, since the video is very short or has no progress. */
const isOnlyHere = (row: HistoryItem) => row.updatedAt === undefined && !isPushableHistoryItem(row);

/** Local records that the snapshot lacks count as deleted. */
export function changesOfSnapshot(own: ProfileLists, { library = [], history = [] }: SnapshotData): ServerChanges {
  const onlyHere = new Set(own.history.filter(isOnlyHere).map(historyItemKey));
  const ownKeys = [...idsOfIndex(own.watchedIndex), ...own.history].map(historyItemKey);
  const gone = ownKeys.filter((key) => !onlyHere.has(key)).map((key): [string, null] => [key, null]);
  return {
    titles: new Map([...own.library.map(({ imdbId }): [string, null] => [imdbId, null]), ...byId(library)]),
    rows: new Map([...gone, ...byKey(history)]),
  };
}

/**
 * Whether a title that the backend lacks was deleted there. A title without an IMDb id may have got a new id instead,
 * and types other than films and series are never stored.
 */
const mayBeGone = ({ imdbId, type }: LibraryItem) => isImdbTitleId(imdbId) && isSyncableLibraryType(type);

const isSameTitle = (a: LibraryItem, b: LibraryItem): boolean =>
  libraryRowTime(a) === libraryRowTime(b) && LIBRARY_MARKS.every((mark) => a[mark] === b[mark]);

/** Keeps the local `watchedAt` and `seriesMark`, which not all backends store. */
const withOwnMark = (title: LibraryItem, own: LibraryItem): LibraryItem =>
  title.watched && own.watched
    ? { ...title, watchedAt: title.watchedAt ?? own.watchedAt, seriesMark: title.seriesMark ?? own.seriesMark }
    : title;

/** Some backends date a mark by its arrival, so its time may differ from the local one by this much. */
const MARK_TIME_ERROR_MS = 300_000;

/** Keeps the local `isMark` and `placeBefore` (the progress before the mark) if the backend's row lacks them. */
function withOwnProgress(row: HistoryItem, own: HistoryItem | undefined): HistoryItem {
  const apart = Math.abs((parseTime(row.watchedAt) ?? 0) - (parseTime(own?.watchedAt) ?? 0));
  const isMark = row.isMark ?? (isWatchedRow(row) && apart <= MARK_TIME_ERROR_MS);
  return own?.isMark && isMark ? { ...row, isMark, placeBefore: row.placeBefore ?? own.placeBefore } : row;
}

/** Whether the backend has the local edits already, though it has not responded to them yet. */
const hasEdits = (title: LibraryItem, own: LibraryItem, marks: readonly LibraryMark[]): boolean =>
  title.title === own.title && marks.every((mark) => (title[mark] ?? false) === (own[mark] ?? false));

/**
 * Returns the profile's lists with the backend's changes applied. A received record replaces the local one, even if it
 * is older, unless the local one has edits that the backend didn't know.
 *
 * `hasSkippedEdited`: changes were skipped because of such edits, and have to be fetched again. `hasSkippedRefused`:
 * changes were skipped because the backend refuses the record's edits.
 */
export function applyServerChanges(own: ProfileLists, { titles, rows }: ServerChanges, knownToServer: LocalEditState) {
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
      // The title has to be fetched again, since another device may have changed the same marks after this edit.
      hasSkippedEdited = true;
    } else if (title) {
      // Keeps the later of two dates, the backend's and that of the local edits, since the next edit has to be dated
      // after both.
      const changedAt = Object.values(changed ?? {})
        .sort()
        .at(-1);
      const isOlder = changedAt && libraryRowTime(title) < (parseTime(changedAt) ?? 0);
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
      // This device's own last save needs no new fetch. Otherwise playback would need a snapshot every few seconds.
      if (!row || !knownToServer.isReplacing(key, row.watchedAt)) hasSkippedEdited = true;
      continue;
    }
    if (row) history.set(key, mergeHistoryItemWithLocalPlaybackCache(withOwnProgress(row, before), before));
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
