import { isoTime, newestFirst, parseTime } from '#/core/values/times';
import {
  type MarkEpisodesRequest,
  type MarkedEpisode,
  markedHistoryRows,
  splitMarkedAndPlayed,
} from '../episodes/markedHistoryRows';
import { hasNoResponse } from '../failureStatus';
import {
  cancelDismissal,
  isDismissedSince,
  isFinishedForCwRemove,
  removeUnfinishedRowsOf,
  upsertDismissal,
} from '../history/continueWatchingDismissals';
import { type HistoryItem, type HistoryUpdateSource, historyItemKey } from '../history/historyItem';
import { applyLocalRewatchSave, isPushableHistoryItem } from '../history/historyProgressRules';
import { withNextMetadataOf } from '../history/historyWireBodies';
import { filmMarkedAt, withFilmMark } from '../history/markedFilms';
import {
  applyRowsToKeys,
  applyRowToIndex,
  idsOfIndex,
  isEpisodeWatched,
  isFinishedRow,
  removeFromIndex,
  watchedIndexOf,
  watchedKey,
} from '../history/watchedIndexRules';
import { wireTitle } from '../items/wireTitle';
import { filterPendingDeletes, queueHistoryDeletes, settleHistoryDeletes } from '../queues/pendingHistoryDeletes';
import { ALL_TITLES } from './editClock';
import type { LibraryDelivery } from './libraryDelivery';
import type { LibraryDependencies } from './libraryDependencies';

/** The most episodes marked on media servers for one request, since more would keep a server busy for long. */
const MAX_SERVER_MARKS = 40;

type RowId = Pick<HistoryItem, 'imdbId' | 'season' | 'episode'>;

const isSameRow = (a: RowId, b: RowId) => a.imdbId === b.imdbId && a.season === b.season && a.episode === b.episode;

/** Edits of the history: progress, marks and removals. Each is shown at once and sent right after. */
export function createHistoryEdits(dependencies: LibraryDependencies, delivery: LibraryDelivery) {
  const { lists, queues, sync, listeners, snapshots, dates, accountProfileId } = dependencies;

  /** The times of the rows that an edit is about to change. */
  function timesOf(isChanged: (row: RowId) => boolean): readonly (number | undefined)[] {
    const { history, watchedIndex } = lists.of(lists.loadedId());
    const changed = history.filter(isChanged);
    const held = new Set(changed.map(historyItemKey));
    const isAnyCut = idsOfIndex(watchedIndex).some((row) => isChanged(row) && !held.has(historyItemKey(row)));
    // The history is limited in size. If it lacks one of these rows, the row's time is unknown. The times of all rows
    // are then returned, so that the edit is dated later than any of them.
    return (isAnyCut ? history : changed).map(({ watchedAt }) => parseTime(watchedAt));
  }

  const titleOf = (id: string) => lists.of(lists.loadedId()).library.find(({ imdbId }) => imdbId === id);

  async function mark(request: MarkEpisodesRequest): Promise<void> {
    const { imdbId, watched, title, poster } = request;
    const profileId = lists.loadedId();
    const before = lists.of(profileId);
    const restored = request.earlierProgress?.filter((row) => !isDismissedSince(before.cwDismissals, row));
    const isMark = restored ? (true as const) : undefined;
    const rowOf = (season: number, episode: number) =>
      before.history.find((row) => isSameRow(row, { imdbId, season, episode }));
    const seenKeys = new Set(before.watchedIndex);
    const isMarked = ({ season, episode }: MarkedEpisode) =>
      isEpisodeWatched(rowOf(season, episode), seenKeys, imdbId, season, episode);
    const targets = request.episodes.filter((episode) => !watched || !isMarked(episode));
    if (targets.length === 0) return;
    const targetRows = targets.map(({ season, episode }) => ({ imdbId, season, episode }));
    const rowKeys = new Set(targetRows.map(historyItemKey));
    const changed = timesOf((row) => rowKeys.has(historyItemKey(row)));
    const startedAt = Date.parse(dates.removalTime(imdbId, changed));
    const isOlder = (row: HistoryItem) => (parseTime(row.watchedAt) ?? 0) <= startedAt + targets.length;
    const watchedKeys = new Set(targets.map(({ season, episode }) => watchedKey(imdbId, season, episode)));

    /** Replaces the history rows and index keys of `targets`, except for episodes that were played meanwhile. */
    const put = (rows: readonly HistoryItem[], keys: Iterable<string>) =>
      lists.change(profileId, ({ history, watchedIndex }) => {
        const others = history.filter((row) => !rowKeys.has(historyItemKey(row)) || !isOlder(row));
        const played = others.filter((row) => rowKeys.has(historyItemKey(row)));
        const playedKeys = new Set(played.map(historyItemKey));
        const index = new Set([...watchedIndex.filter((key) => !watchedKeys.has(key)), ...keys]);
        applyRowsToKeys(index, played);
        const unplayed = rows.filter((row) => !playedKeys.has(historyItemKey(row)));
        return {
          history: newestFirst([...unplayed, ...others], ({ watchedAt }) => watchedAt),
          watchedIndex: [...index].sort(),
        };
      });
    const marked = watched ? markedHistoryRows(request, targets, rowOf, startedAt) : [];
    // Restored progress keeps its original `watchedAt`, so that later progress from an offline device still wins.
    const written = restored ?? marked;
    put(written, watched ? watchedKeys : []);

    for (const { season, episode } of targets.slice(0, MAX_SERVER_MARKS)) {
      listeners.emitTitleMarked({ imdbId, type: 'series', title, season, episode }, watched);
    }
    const accountId = accountProfileId();
    if (!accountId) return;
    // All rows are queued first. If the request below gets no response, they are sent from the queue.
    const queuedBefore = queues.history.read(accountId);
    const removed = watched
      ? []
      : targetRows.map((row) => ({ ...row, at: isoTime(startedAt), ...(isMark && { isMark }) }));
    delivery.dropSaves(accountId, (entry) => rowKeys.has(historyItemKey(entry)));
    queues.queueSaves(accountId, written, 'autosave');
    // Cancels queued deletions of earlier marks. Some backends ignore when a deletion was made, and would delete the
    // new marks too.
    const overtaken = watched
      ? queues.historyDeletes.read(accountId).filter((entry) => entry.isMark && rowKeys.has(historyItemKey(entry)))
      : [];
    queues.historyDeletes.change(accountId, (deletes) =>
      queueHistoryDeletes(settleHistoryDeletes(deletes, overtaken), removed),
    );
    try {
      const made = queues.history.read(accountId);
      await delivery.inTurn(accountId, imdbId, async () => {
        // Skips episodes that were unmarked, played or sent while this request waited.
        const waiting = queues.history.read(accountId);
        const isWaiting = (key: string) => waiting[key]?.watchedAt === made[key]?.watchedAt;
        const due = watched
          ? marked.map(historyItemKey).filter(isWaiting)
          : filterPendingDeletes(queues.historyDeletes.read(accountId), removed).map(historyItemKey);
        const dueKeys = new Set(due);
        const episodes = targets
          .filter(({ season, episode }) => dueKeys.has(historyItemKey({ imdbId, season, episode })))
          .map(({ season, episode, runtimeSeconds = 0 }) => ({
            season,
            episode,
            ...(runtimeSeconds > 0 && { runtimeSeconds: Math.round(runtimeSeconds) }),
          }));
        const body = { imdbId, watched, isMark, episodes, title: wireTitle(title), poster: poster || undefined };
        if (episodes.length > 0) await sync.markEpisodes({ ...body, clientUpdatedAt: isoTime(startedAt) }, accountId);
      });
    } catch (error) {
      if (hasNoResponse(error)) return delivery.retryLater();
      queues.restoreSaves(accountId, rowKeys, written, queuedBefore);
      queues.historyDeletes.change(accountId, (deletes) =>
        queueHistoryDeletes(settleHistoryDeletes(deletes, removed), overtaken),
      );
      put(
        before.history.filter((row) => rowKeys.has(historyItemKey(row))),
        before.watchedIndex.filter((key) => watchedKeys.has(key)),
      );
      // Requests a snapshot, since the backend may have applied the marks before it failed. This device skips such
      // changes while its own edits are queued.
      snapshots.require(accountId);
      throw error;
    }
    queues.settleHistoryDeletes(accountId, removed);
    queues.settleSaves(accountId, marked);
    if (watched) return;
    // Restored progress, and progress made meanwhile, is sent only after the marks are deleted. Some backends ignore
    // when a deletion was made, and would delete that progress too.
    const played = lists.of(profileId).history.filter((row) => rowKeys.has(historyItemKey(row)) && !isOlder(row));
    queues.queueSaves(accountId, played, 'autosave');
    for (const row of [...(restored ?? []), ...played]) void delivery.deliverSave(accountId, row);
  }

  return {
    /** `deferPush` leaves sending to a later save or the next pull. */
    updateProgress(given: HistoryItem, deferPush = false, updateSource?: HistoryUpdateSource): void {
      // `given` may be based on a row from the backend or on a mark, whose fields don't apply to a new save.
      const { updatedAt: _updatedAt, isMark: _isMark, placeBefore: _placeBefore, ...row } = given;
      const profileId = lists.loadedId();
      const changed = [...timesOf((other) => isSameRow(other, row)), parseTime(filmMarkedAt(titleOf(row.imdbId)))];
      const watchedAt = dates.editTime(row.imdbId, changed, parseTime(row.watchedAt));
      let saved: HistoryItem = row;
      lists.change(profileId, ({ history, watchedIndex }) => {
        const heldRow = history.find((other) => isSameRow(other, row));
        // The index also covers rows that the size limit has removed from the history.
        const isWatched = watchedIndex.includes(watchedKey(row.imdbId, row.season, row.episode));
        const before = heldRow ?? (isWatched ? { ...row, progress: 100 } : undefined);
        saved = withNextMetadataOf(applyLocalRewatchSave(before, { ...row, watchedAt }), heldRow);
        // A marked episode that is played again keeps its mark until it is finished.
        if (heldRow?.isMark && !isFinishedRow(row)) {
          saved = { ...saved, isMark: true, placeBefore: heldRow.placeBefore };
        }
        return {
          history: [saved, ...history.filter((other) => other !== heldRow)],
          watchedIndex: applyRowToIndex(watchedIndex, saved),
        };
      });
      const accountId = accountProfileId();
      if (!accountId) return;
      const cancelled = isPushableHistoryItem(saved) && queues.cancelTitleDelete(accountId, saved);
      if (cancelled) {
        lists.change(profileId, ({ cwDismissals }) => ({
          cwDismissals: cancelDismissal(cwDismissals, cancelled),
        }));
      }
      queues.queueSaves(accountId, [saved], updateSource);
      if (!deferPush) void delivery.deliverSave(accountId, saved);
    },

    reportNowPlaying(row: HistoryItem, positionSeconds: number, rewatch = false): void {
      const accountId = accountProfileId();
      if (accountId) void sync.reportNowPlaying(row, accountId, positionSeconds, rewatch);
    },

    removeFromHistory(imdbId: string, season?: number, episode?: number): void {
      if (!imdbId) return;
      const profileId = lists.loadedId();
      const isRemoved = (row: RowId) =>
        row.imdbId === imdbId &&
        (season === undefined || row.season === season) &&
        (episode === undefined || row.episode === episode);
      const at = dates.removalTime(imdbId, timesOf(isRemoved));
      lists.change(profileId, ({ history, watchedIndex }) => ({
        history: history.filter((row) => !isRemoved(row)),
        watchedIndex: removeFromIndex(watchedIndex, imdbId, season, episode),
      }));
      if (!profileId) return;
      listeners.emitHistoryRemoved(profileId, imdbId, season, episode);
      const removed = {
        imdbId,
        ...(season !== undefined && { season }),
        ...(episode !== undefined && { episode }),
        at,
      };
      delivery.deleteOnAccount(removed, isRemoved);
    },

    removeFromContinueWatching(imdbId: string): void {
      // An empty id would delete the whole history on the backend.
      if (!imdbId) return;
      const profileId = lists.loadedId();
      const at = dates.removalTime(
        imdbId,
        timesOf((row) => row.imdbId === imdbId),
      );
      const isDismissed = (row: HistoryItem) => row.imdbId === imdbId && !isFinishedForCwRemove(row);
      const episodes = lists
        .of(profileId)
        .history.filter(isDismissed)
        .flatMap(({ season, episode }) => (season == null || episode == null ? [] : [{ season, episode }]));
      lists.change(profileId, ({ history, cwDismissals }) => ({
        history: removeUnfinishedRowsOf(history, imdbId),
        cwDismissals: upsertDismissal(cwDismissals, { imdbId, dismissedAt: at }),
      }));
      if (!profileId) return;
      listeners.emitHistoryRemoved(profileId, imdbId);
      delivery.deleteOnAccount({ imdbId, at, ...(episodes.length > 0 && { episodes }) }, isDismissed);
    },

    /** If the backend refuses the marks, undoes them and rejects. Without a response they stay queued. */
    async markEpisodes(request: MarkEpisodesRequest): Promise<void> {
      const { history } = lists.of(lists.loadedId());
      const rowOf = (season: number, episode: number) =>
        history.find((row) => isSameRow(row, { imdbId: request.imdbId, season, episode }));
      await Promise.all(splitMarkedAndPlayed(request, rowOf).map(mark));
    },

    /** Rejects without a change if the backend refuses. Progress made meanwhile stays. */
    async clearHistory(): Promise<void> {
      const profileId = lists.loadedId();
      const accountId = accountProfileId();
      const changed = timesOf(() => true);
      const startedAt = Date.parse(dates.removalTime(ALL_TITLES, changed));
      const isLater = (row: HistoryItem) => (parseTime(row.watchedAt) ?? 0) > startedAt;
      const clearHere = () => {
        lists.change(profileId, (current) => {
          const history = current.history.filter(isLater);
          return { history, watchedIndex: watchedIndexOf(history) };
        });
        if (profileId) queues.dropSaves(profileId, (entry) => !isLater(entry));
      };
      if (!accountId) return clearHere();
      await delivery.clearHistory(accountId, async () => {
        await sync.clearHistory(accountId, isoTime(startedAt));
        clearHere();
      });
      // Requests a snapshot. Rows that were watched during the request may exist only on the backend, since the local
      // history holds a limited number of rows.
      snapshots.require(accountId);
    },

    /** A half-watched film that was marked as watched counts as finished. */
    getProgress(imdbId: string, season?: number, episode?: number): HistoryItem | undefined {
      const { history } = lists.of(lists.loadedId());
      const row = history.find((other) => isSameRow(other, { imdbId, season, episode }));
      return row && withFilmMark(row, titleOf(imdbId));
    },
  };
}
