import { isRefusal } from '#/core/requests/apiFailure';
import { errorSummary } from '#/core/requests/requestClient';
import { isoTime, parseTime } from '#/core/values/times';
import { hasNoResponse, isFinalFailure } from '../failureStatus';
import { type HistoryItem, historyItemKey } from '../history/historyItem';
import { isPushableHistoryItem } from '../history/historyProgressRules';
import type { LibraryItem } from '../items/libraryItem';
import { libraryRowTime, touchLibraryRow } from '../items/libraryRowRules';
import { wireTitle } from '../items/wireTitle';
import { groupMarks } from '../queues/groupMarks';
import type { PendingHistoryEntry } from '../queues/libraryQueues';
import {
  filterPendingDeletes,
  type HistoryDelete,
  isHistoryDeleteSettled,
  isPlayedSince,
  queueHistoryDeletes,
} from '../queues/pendingHistoryDeletes';
import { isLibraryDeleteSettled, type LibraryDelete } from '../queues/pendingLibraryDeletes';
import { isSimklWriteSettled, queueSimklWrite, type SimklWrite, settleSimklWrite } from '../queues/simklWriteQueue';
import { isHistoryNotAppliedError } from '../sync/historyWriteCheck';
import { ALL_TITLES } from './editClock';
import type { LibraryDependencies } from './libraryDependencies';

interface SaveDelivery {
  isAccepted: boolean;
  /** The last error. Saves that the backend ignored, since it had a later one, don't count. */
  failure?: unknown;
}

const isSaveSettled = isFinalFailure(400, 422);

interface Turn {
  profileId: string;
  /** Or ALL_TITLES. */
  imdbId: string;
  isSave: boolean;
  end: Promise<unknown>;
}

/**
 * Runs requests about the same title one after the other, since on some backends the last one to arrive wins. A request
 * about all titles never runs alongside another one.
 *
 * Saves don't wait for each other: every backend compares their dates, and the page may close before the first
 * response.
 */
function createTurns() {
  const turns = new Set<Turn>();
  return function inTurn<Result>(
    profileId: string,
    imdbId: string,
    work: () => Promise<Result>,
    isSave = false,
  ): Promise<Result> {
    const isAwaited = (other: Turn) =>
      other.profileId === profileId &&
      (imdbId === other.imdbId || imdbId === ALL_TITLES || other.imdbId === ALL_TITLES) &&
      !(isSave && other.isSave);
    const before = [...turns].filter(isAwaited).map(({ end }) => end);
    const end = Promise.allSettled(before).then(work);
    const turn = { profileId, imdbId, isSave, end };
    turns.add(turn);
    const forget = () => turns.delete(turn);
    end.then(forget, forget);
    return end;
  };
}

/**
 * Sends the queued writes. Failed ones stay queued for the profile's next pull. After a deletion, sends later edits
 * again: some backends ignore when the deletion was made, and delete those too.
 */
export function createLibraryDelivery(dependencies: LibraryDependencies, retryLater: () => void) {
  const { lists, queues, snapshots, sync, listeners, dates, accountProfileId } = dependencies;
  const inTurn = createTurns();
  /** Titles whose removal request is under way. */
  const removals = new Set<string>();

  /** Schedules the sending of the title's queued edits, since its deletion may have undone them. */
  function scheduleEditsOf(profileId: string, imdbId: string): void {
    if (queues.isEdited(profileId, imdbId)) retryLater();
  }

  /**
   * Dates the title's row later than its removal. Some backends date a removal by its arrival, and drop edits that look
   * older. The title's marks keep their dates. `removalTime` also stores the new date, so that the next edit is dated
   * later even if the row is gone by then.
   */
  function dateAfterRemoval(profileId: string, imdbId: string): void {
    lists.change(profileId, ({ library }) => ({
      library: library.map((row) =>
        row.imdbId === imdbId ? touchLibraryRow(row, dates.removalTime(imdbId, [libraryRowTime(row)])) : row,
      ),
    }));
  }

  /** Schedules a retry, except for a refused write, which would probably be refused again. */
  function noteFailure(profileId: string, record: string, version: string | undefined, failure: unknown): void {
    if (isRefusal(failure)) queues.noteRefusal(profileId, record, version);
    else retryLater();
  }

  const episodesOf = (rows: readonly Pick<HistoryItem, 'season' | 'episode' | 'duration'>[]) =>
    rows.flatMap(({ season, episode, duration = 0 }) => {
      const runtime = duration > 0 && { runtimeSeconds: Math.round(duration) };
      return season == null || episode == null ? [] : [{ season, episode, ...runtime }];
    });

  function sendHistoryDeletes(profileId: string, entries: readonly HistoryDelete[]): Promise<void> {
    const [{ imdbId, season, episode, isUnwatched, isMark, at }] = entries as [HistoryDelete];
    if (entries.length > 1) {
      const episodes = episodesOf(entries);
      return sync.markEpisodes({ imdbId, watched: false, isMark, episodes, clientUpdatedAt: at }, profileId);
    }
    if (isUnwatched) return sync.unwatchMovie(imdbId, profileId, at);
    return sync.deleteHistoryItem(imdbId, season, episode, profileId, at, isMark);
  }

  /** `all` is a single deletion, or several episodes that were unmarked together. */
  async function tryHistoryDeletes(profileId: string, all: readonly HistoryDelete[]): Promise<boolean> {
    const entries = filterPendingDeletes(queues.historyDeletes.read(profileId), all).filter(
      (entry) => !queues.isHeldBack(profileId, historyItemKey(entry), entry.at),
    );
    const [entry] = entries;
    if (!entry) return true;
    const { imdbId, isUnwatched, at } = entry;
    try {
      await sendHistoryDeletes(profileId, entries);
    } catch (error) {
      if (entries.length > 1 && !hasNoResponse(error)) {
        for (const single of entries) if (!(await tryHistoryDeletes(profileId, [single]))) return false;
        return true;
      }
      if (entries.length > 1 || !isHistoryDeleteSettled(error)) {
        console.warn('[Library] Delete history item failed, queued for the next pull:', errorSummary(error));
        noteFailure(profileId, historyItemKey(entry), at, error);
        return isRefusal(error);
      }
    }
    queues.settleHistoryDeletes(profileId, entries);
    const ofTitle = lists.of(profileId).history.filter((row) => row.imdbId === imdbId);
    const playedSince = ofTitle.filter((row) => entries.some((deleted) => isPlayedSince(row, deleted)));
    if (playedSince.length > 0) {
      queues.queueSaves(profileId, playedSince, 'autosave');
      retryLater();
    }
    if (isUnwatched) scheduleEditsOf(profileId, imdbId);
    return true;
  }

  /**
   * Drops queued saves, and then requests a snapshot, since the backend's changes of a row are skipped while the row
   * has a queued save.
   */
  function dropSaves(profileId: string, isDropped: (row: HistoryItem) => boolean): void {
    if (queues.dropSaves(profileId, isDropped)) snapshots.require(profileId, { isAfterSending: true });
  }

  /** Resolves to false if the request has to be repeated. */
  const deliverHistoryDeletes = (profileId: string, entries: readonly HistoryDelete[]): Promise<boolean> =>
    inTurn(profileId, entries[0]!.imdbId, () => tryHistoryDeletes(profileId, entries));

  async function sendSimklWrite(write: SimklWrite): Promise<void> {
    const { imdbId, type } = write;
    if (write.kind === 'watched') await listeners.simkl.markWatched({ imdbId, type, watched: write.watched });
    else {
      const { remove } = write;
      await listeners.simkl.watchlistSync({ to: 'plantowatch', items: [{ imdbId, type }], remove });
    }
  }

  async function deliverSimklWrite(profileId: string, write: SimklWrite): Promise<boolean> {
    const failure = await sendSimklWrite(write).then(
      () => undefined,
      (error) => error ?? new Error('Simkl write failed'),
    );
    // Other failures may be Simkl's own, which can last for hours, so they only wait for the next pull.
    if (hasNoResponse(failure)) retryLater();
    if (!isSimklWriteSettled(failure)) return false;
    queues.simklWrites.change(profileId, (queue) => settleSimklWrite(queue, write));
    return true;
  }

  /** Delivers the row's queued save, unless it was dropped before its turn. */
  const saveInTurn = (profileId: string, row: HistoryItem, deliver: (queued: PendingHistoryEntry) => Promise<void>) =>
    inTurn(
      profileId,
      row.imdbId,
      async () => {
        const queued = queues.history.read(profileId)[historyItemKey(row)];
        if (queued) await deliver(queued);
      },
      true,
    );

  async function send(profileId: string, { updateSource, ...row }: PendingHistoryEntry): Promise<void> {
    const isKept = await sync.pushHistoryItem(row, profileId, updateSource);
    queues.settleSaves(profileId, [row]);
    if (!isKept) snapshots.require(profileId);
  }

  /** Sends marks of one series together. Returns the keys of those that need not be sent one by one now. */
  async function sendMarks(profileId: string, marks: readonly HistoryItem[], delivery: SaveDelivery) {
    const [{ imdbId, title, poster }] = marks as [HistoryItem];
    const queued = queues.history.read(profileId);
    const waiting = marks.filter((row) => {
      const record = historyItemKey(row);
      return queued[record]?.watchedAt === row.watchedAt && !queues.isHeldBack(profileId, record, row.watchedAt);
    });
    if (waiting.length < 2) return [];
    // The backend dates the first episode `clientUpdatedAt`, and each further one a millisecond later. The time is
    // counted back from the last mark, since an episode dated before its own mark could lose to a previous unmarking.
    const last = parseTime(waiting.at(-1)?.watchedAt) ?? 0;
    const clientUpdatedAt = isoTime(last - (waiting.length - 1));
    const info = { imdbId, title: wireTitle(title), poster: poster || undefined, clientUpdatedAt };
    const body = { ...info, watched: true, episodes: episodesOf(waiting) };
    try {
      await sync.markEpisodes(body, profileId);
      queues.settleSaves(profileId, waiting);
      delivery.isAccepted = true;
    } catch (error) {
      if (!hasNoResponse(error)) return [];
      retryLater();
      delivery.failure = error;
    }
    return waiting.map(historyItemKey);
  }

  async function tryLibraryDelete(profileId: string, entry: LibraryDelete, wasOnWatchlist: boolean): Promise<void> {
    const { imdbId, at, unsent } = entry;
    const isWaiting = () =>
      queues.libraryDeletes.read(profileId).some((other) => other.imdbId === imdbId && other.at === at);
    if (!isWaiting() || queues.isHeldBack(profileId, imdbId, at)) return;
    try {
      // Some backends keep a title that is on the watchlist, so it leaves the watchlist first. Failures are ignored,
      // since on other backends the removal alone is enough.
      if (wasOnWatchlist) await sync.leaveWatchlist(imdbId, profileId, at).catch(() => {});
      if (unsent) await sync.pushLibrary([unsent], profileId);
      // The title may have been saved again meanwhile.
      if (!isWaiting()) return;
      removals.add(`${profileId} ${imdbId}`);
      await sync.removeFromLibrary(imdbId, profileId, at).finally(() => removals.delete(`${profileId} ${imdbId}`));
    } catch (error) {
      if (!isLibraryDeleteSettled(error)) return noteFailure(profileId, imdbId, at, error);
    }
    queues.settleRemoval(profileId, entry);
    if (queues.isEdited(profileId, imdbId)) dateAfterRemoval(profileId, imdbId);
    scheduleEditsOf(profileId, imdbId);
  }

  return {
    /**
     * A failed save stays queued, whatever the error. Only `deliverSaves` drops saves that the backend never accepts.
     */
    deliverSave: (profileId: string, row: HistoryItem): Promise<void> =>
      saveInTurn(profileId, row, (queued) => send(profileId, queued).catch(retryLater)),
    /** Sends all queued saves in turn. Marks that were made together share a request if the backend accepts that. */
    async deliverSaves(profileId: string): Promise<SaveDelivery> {
      const delivery: SaveDelivery = { isAccepted: false };
      const done = new Set<string>();
      for (const marks of groupMarks(Object.values(queues.history.read(profileId)))) {
        const sent = await inTurn(profileId, marks[0]!.imdbId, () => sendMarks(profileId, marks, delivery));
        for (const record of sent) done.add(record);
      }
      for (const row of Object.values(queues.history.read(profileId))) {
        const record = historyItemKey(row);
        if (done.has(record)) continue;
        await saveInTurn(profileId, row, async (queued) => {
          if (!isPushableHistoryItem(queued) || queues.isHeldBack(profileId, record, queued.watchedAt)) return;
          try {
            await send(profileId, queued);
            delivery.isAccepted = true;
          } catch (error) {
            const isIgnored = isHistoryNotAppliedError(error);
            // Drops the save if the backend has a later one or will never accept it.
            if (isIgnored || isSaveSettled(error)) queues.settleSaves(profileId, [queued]);
            else noteFailure(profileId, record, queued.watchedAt, error);
            if (isIgnored) snapshots.require(profileId);
            else delivery.failure = error;
          }
        });
      }
      return delivery;
    },

    /** Whether a pending deletion could undo the title's edits. Some backends ignore when a deletion was made. */
    mayBeUndone(profileId: string, row: LibraryItem): boolean {
      const { imdbId, isInLibrary, watched } = row;
      const isOfTitle = (entry: LibraryDelete | HistoryDelete) => entry.imdbId === imdbId;
      const removal = queues.libraryDeletes.read(profileId).find(isOfTitle);
      // Some backends date a removal by its arrival, and then drop edits that look older.
      if (removal && libraryRowTime(row) > (parseTime(removal.at) ?? 0)) return true;
      // A removal request that is under way may still arrive after the edit.
      if (removals.has(`${profileId} ${imdbId}`)) return true;
      const isUnwatched = queues.historyDeletes.read(profileId).some((entry) => entry.isUnwatched && isOfTitle(entry));
      return (removal !== undefined && isInLibrary !== false) || (isUnwatched && watched === true);
    },

    retryLater,
    inTurn,
    dropSaves,
    deliverHistoryDeletes,
    /** Does nothing for guests. Queued saves of the deleted rows are dropped. */
    deleteOnAccount(entry: HistoryDelete, isDeleted: (row: HistoryItem) => boolean): void {
      const profileId = accountProfileId();
      if (!profileId) return;
      dropSaves(profileId, isDeleted);
      queues.historyDeletes.change(profileId, (deletes) => queueHistoryDeletes(deletes, [entry]));
      void deliverHistoryDeletes(profileId, [entry]);
    },

    /** Runs `clear` after the saves under way, which would restore cleared rows. Later saves wait for `clear`. */
    clearHistory: (profileId: string, clear: () => Promise<void>): Promise<void> =>
      inTurn(profileId, ALL_TITLES, clear),

    deliverLibraryDelete: (profileId: string, entry: LibraryDelete, wasOnWatchlist = false): Promise<void> =>
      inTurn(profileId, entry.imdbId, () => tryLibraryDelete(profileId, entry, wasOnWatchlist)),

    deliverSimklWrite,
    /** Does nothing for guests. */
    mirrorToSimkl(write: SimklWrite): void {
      const profileId = accountProfileId();
      if (!profileId) return;
      queues.simklWrites.change(profileId, (queue) => queueSimklWrite(queue, write));
      void deliverSimklWrite(profileId, write);
    },
  };
}

export type LibraryDelivery = ReturnType<typeof createLibraryDelivery>;
