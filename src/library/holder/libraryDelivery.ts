import { failureWords } from '#/core/requests/requestClient';
import { timeOf } from '#/core/values/times';
import { type HistoryItem, type HistoryUpdateSource, historyItemKey } from '../history/historyItem';
import { lacksLastWatched } from '../history/historyLimit';
import { isPushableHistoryItem } from '../history/historyProgressRules';
import { removeFromIndex } from '../history/watchedIndexRules';
import { type HistoryDelete, isHistoryDeleteSettled, settleHistoryDelete } from '../queues/pendingHistoryDeletes';
import { isLibraryDeleteSettled, type LibraryDelete } from '../queues/pendingLibraryDeletes';
import { isSimklWriteSettled, queueSimklWrite, type SimklWrite, settleSimklWrite } from '../queues/simklWriteQueue';
import { isHistoryNotAppliedError } from '../sync/historyWriteCheck';
import { isPermanentlyRejected } from '../sync/syncFailureDescription';
import type { LibraryDependencies } from './libraryDependencies';

interface SaveDelivery {
  isAccepted: boolean;
  /** Not there when the account had a later save of the row: that is no failure. */
  failure?: unknown;
}

/** Sends what is queued. What does not arrive stays queued, and a later pull of its profile sends it again. */
export function createLibraryDelivery(
  { lists, queues, snapshots, sync, listeners, accountProfileId }: LibraryDependencies,
  retryLater: () => void,
) {
  /** Deletions that the account has not answered yet, by profile and title. */
  const deletesInFlight = new Map<string, Promise<unknown>>();

  /** The account deleted the row after this save was made. */
  function dropStaleRow(profileId: string, row: HistoryItem): void {
    const key = historyItemKey(row);
    const savedAt = timeOf(row.watchedAt) ?? 0;
    lists.change(profileId, ({ history, watchedIndex }) => {
      const kept = history.filter((other) => historyItemKey(other) !== key || (timeOf(other.watchedAt) ?? 0) > savedAt);
      if (kept.length === history.length) return {};
      return { history: kept, watchedIndex: removeFromIndex(watchedIndex, row.imdbId, row.season, row.episode) };
    });
  }

  /** After a deletion. The account tells of one only until the row is played anew. */
  function requireLastWatched(profileId: string): void {
    const { history, watchedIndex } = lists.of(profileId);
    if (lacksLastWatched(history, watchedIndex)) snapshots.require(profileId);
  }

  async function tryHistoryDelete(profileId: string, entry: HistoryDelete): Promise<boolean> {
    try {
      await sync.deleteHistoryItem(entry.imdbId, entry.season, entry.episode, profileId, entry.at);
    } catch (error) {
      if (!isHistoryDeleteSettled(error)) {
        console.warn('[Library] Delete history item failed, queued for the next pull:', failureWords(error));
        retryLater();
        return false;
      }
    }
    queues.historyDeletes.change(profileId, (deletes) => settleHistoryDelete(deletes, entry));
    requireLastWatched(profileId);
    return true;
  }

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
    if (!isSimklWriteSettled(failure)) return false;
    queues.simklWrites.change(profileId, (queue) => settleSimklWrite(queue, write));
    return true;
  }

  /** A save goes out after the answer to a deletion that is under way, which else might take it along. */
  async function trySave(profileId: string, row: HistoryItem, source: HistoryUpdateSource | undefined): Promise<void> {
    await deletesInFlight.get(`${profileId} ${row.imdbId}`);
    const isKept = await sync.pushHistoryItem(row, profileId, source);
    queues.settleSave(profileId, row);
    if (isKept) return;
    dropStaleRow(profileId, row);
    snapshots.require(profileId);
  }

  return {
    /** Whatever goes wrong, the save stays queued: the pull sees what the account has before it gives one up. */
    async deliverSave(profileId: string, row: HistoryItem, source: HistoryUpdateSource | undefined): Promise<void> {
      await trySave(profileId, row, source).catch(retryLater);
    },
    /** All that wait, one after the other. */
    async deliverSaves(profileId: string): Promise<SaveDelivery> {
      const delivery: SaveDelivery = { isAccepted: false };
      for (const queued of Object.values(queues.history.read(profileId)).filter(isPushableHistoryItem)) {
        const { updateSource, ...row } = queued;
        // A position that someone chose before a later save elsewhere is no longer worth insisting on.
        const known = lists.of(profileId).history.find((other) => historyItemKey(other) === historyItemKey(row));
        const isOutdated = (timeOf(known?.watchedAt) ?? 0) > (timeOf(row.watchedAt) ?? 0);
        try {
          await trySave(profileId, row, isOutdated ? 'autosave' : updateSource);
          delivery.isAccepted = true;
        } catch (error) {
          const isIgnored = isHistoryNotAppliedError(error);
          // The account has a later one, or will never take it.
          if (isIgnored || isPermanentlyRejected(error)) queues.settleSave(profileId, row);
          else retryLater();
          // Its own row may have come while this one still stood in the way.
          if (isIgnored) snapshots.require(profileId);
          else delivery.failure = error;
        }
      }
      return delivery;
    },

    /** Whether nothing is left to do. */
    async deliverHistoryDelete(profileId: string, entry: HistoryDelete): Promise<boolean> {
      const key = `${profileId} ${entry.imdbId}`;
      const delivery = tryHistoryDelete(profileId, entry);
      deletesInFlight.set(key, delivery);
      const isSettled = await delivery;
      if (deletesInFlight.get(key) === delivery) deletesInFlight.delete(key);
      return isSettled;
    },

    async deliverLibraryDelete(profileId: string, entry: LibraryDelete, wasOnWatchlist = false): Promise<void> {
      const { imdbId, at } = entry;
      try {
        // Else the account would keep the title for its watchlist. What fails here is made good by the deletion.
        if (wasOnWatchlist) await sync.leaveWatchlist(imdbId, profileId, at).catch(() => {});
        await sync.removeFromLibrary(imdbId, profileId, at);
      } catch (error) {
        if (!isLibraryDeleteSettled(error)) return retryLater();
      }
      queues.settleRemoval(profileId, entry);
      if (queues.libraryDeletes.read(profileId).some((left) => left.imdbId === imdbId)) retryLater();
    },

    requireLastWatched,
    deliverSimklWrite,
    /** Simkl follows the library of profiles that have an account. */
    mirrorToSimkl(write: SimklWrite): void {
      const profileId = accountProfileId();
      if (!profileId) return;
      queues.simklWrites.change(profileId, (queue) => queueSimklWrite(queue, write));
      void deliverSimklWrite(profileId, write);
    },
  };
}

export type LibraryDelivery = ReturnType<typeof createLibraryDelivery>;
