import { isoTime, newestFirst, parseTime } from '#/core/values/times';
import type { HistoryItem } from './historyItem';
import { isLaterEpisode, resumeSecondsFor } from './historyProgressRules';
import { idsOfIndex, parseWatchedKey, type WatchedIndex, watchedKey, watchedKeyForRow } from './watchedIndexRules';
import { isWatchedRow } from './watchedRule';

/** A title whose rows no longer fitted into the history: its name, its tracker, and when it was last watched. */
export type LastSeen = Pick<HistoryItem, 'imdbId' | 'watchedAt' | 'title' | 'poster' | 'externalSource'>;

interface WatchedLists {
  history: readonly HistoryItem[];
  watchedIndex: WatchedIndex;
  lastSeen: readonly LastSeen[];
}

/** The duration of a marked title if the real one is unknown. */
export const DEFAULT_MARK_RUNTIME_SECONDS = 2700;

/** By `imdbId`, each title's farthest episode, or the film. */
function lastOfEach<Row extends Pick<HistoryItem, 'imdbId' | 'season' | 'episode'>>(rows: readonly Row[]) {
  const last = new Map<string, Row>();
  for (const row of rows) {
    const held = last.get(row.imdbId);
    if (!held || isLaterEpisode(row, held)) last.set(row.imdbId, row);
  }
  return last;
}

/**
 * Cuts the history to `limit` rows. Rows with a resume position have priority, even if marked as watched since then
 * (`placeBefore`). Then comes the last watched episode of each series, which determines the episode to continue with.
 */
export function limitHistory(rows: readonly HistoryItem[], limit: number): readonly HistoryItem[] {
  if (rows.length <= limit) return rows;
  const newest = newestFirst(rows, ({ watchedAt }) => watchedAt);
  const last = lastOfEach(newest.filter(isWatchedRow));
  const needOf = (row: HistoryItem) => {
    if (!isWatchedRow(row) || resumeSecondsFor(row) !== undefined || row.placeBefore) return 2;
    return last.get(row.imdbId) === row ? 1 : 0;
  };
  const kept = new Set(newest.toSorted((a, b) => needOf(b) - needOf(a)).slice(0, limit));
  return rows.filter((row) => kept.has(row));
}

/** Updates `lastSeen` after `rows` were cut to `history`. Titles without a key in the watched index are removed. */
export function lastSeenAfter(
  { history, watchedIndex, lastSeen }: WatchedLists,
  rows: readonly HistoryItem[],
): readonly LastSeen[] {
  const kept = new Set(history);
  const titles = new Map(lastSeen.map((title) => [title.imdbId, title]));
  for (const row of rows) {
    if (kept.has(row)) continue;
    const { imdbId, watchedAt, title, poster, externalSource } = row;
    const earlier = titles.get(imdbId);
    if (earlier && (parseTime(earlier.watchedAt) ?? 0) > (parseTime(watchedAt) ?? 0)) continue;
    const named = { title: title || earlier?.title, poster: poster || earlier?.poster };
    titles.set(imdbId, { imdbId, watchedAt, ...named, externalSource });
  }
  const watched = new Set(idsOfIndex(watchedIndex).map(({ imdbId }) => imdbId));
  return [...titles.values()].filter(({ imdbId }) => watched.has(imdbId));
}

/**
 * Creates rows for watched titles and episodes that were cut from the history. If their time is unknown, they are dated
 * before the rest of the history.
 */
export function rowsOnlyInIndex({ history, watchedIndex, lastSeen }: WatchedLists): HistoryItem[] {
  const held = new Set(history.map(watchedKeyForRow));
  const cut = watchedIndex.filter((key) => !held.has(key));
  if (cut.length === 0) return [];
  const seen = new Map(lastSeen.map((title) => [title.imdbId, title]));
  const oldest = Math.min(...history.map(({ watchedAt }) => parseTime(watchedAt) ?? Number.POSITIVE_INFINITY));
  const before = { watchedAt: isoTime(Number.isFinite(oldest) ? oldest - 1 : 0) };
  return cut.map(parseWatchedKey).map((row) => ({
    ...(seen.get(row.imdbId) ?? before),
    ...row,
    type: row.episode === undefined ? 'movie' : 'series',
    progress: 100,
    duration: DEFAULT_MARK_RUNTIME_SECONDS,
    currentTime: DEFAULT_MARK_RUNTIME_SECONDS,
  }));
}

const lastKeys = new WeakMap<WatchedIndex, WatchedIndex>();

/**
 * The key of each title's last watched episode, or of the film. Cached, since an index can hold many thousand keys.
 */
function lastKeysOf(index: WatchedIndex): WatchedIndex {
  const keys =
    lastKeys.get(index) ??
    [...lastOfEach(idsOfIndex(index)).values()].map(({ imdbId, season, episode }) =>
      watchedKey(imdbId, season, episode),
    );
  lastKeys.set(index, keys);
  return keys;
}

/** The history, with the last watched row of each title that was cut from it. */
export function historyOfAllTitles(lists: WatchedLists): readonly HistoryItem[] {
  const cut = rowsOnlyInIndex({ ...lists, watchedIndex: lastKeysOf(lists.watchedIndex) });
  return cut.length > 0 ? [...lists.history, ...cut] : lists.history;
}
