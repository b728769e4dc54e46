import { parseTime } from '#/core/values/times';
import { cancelDismissal, upsertDismissal } from '../history/continueWatchingDismissals';
import { type HistoryItem, historyItemKey } from '../history/historyItem';
import { isFinishedRow } from '../history/watchedIndexRules';
import type { LibraryItem } from '../items/libraryItem';
import type { LibraryMark } from '../items/libraryMarks';
import { applyLibraryRemoval } from '../items/libraryRemoval';
import { libraryRowTime, touchLibraryRow } from '../items/libraryRowRules';
import { queuePendingDelete } from '../queues/pendingLibraryDeletes';
import type { LibraryDelivery } from './libraryDelivery';
import type { LibraryDependencies } from './libraryDependencies';
import type { LibraryPush } from './libraryPush';

type TitleType = 'movie' | 'series';

const titleTypeOf = (type: string | undefined): TitleType | undefined =>
  type === 'movie' || type === 'series' ? type : undefined;

/** Edits of whole titles. Each is shown at once and sent a moment later. */
export function createLibraryEdits(dependencies: LibraryDependencies, push: LibraryPush, delivery: LibraryDelivery) {
  const { lists, queues, listeners, dates, accountProfileId } = dependencies;
  const rowOf = (imdbId: string) => lists.of(lists.loadedId()).library.find((row) => row.imdbId === imdbId);

  function timesOf(imdbId: string): readonly (number | undefined)[] {
    const row = rowOf(imdbId);
    return [row && libraryRowTime(row)];
  }

  /**
   * Changes the title's row. If there is none, adds `item` with `isInLibrary: false`, only to store the mark. `mark` is
   * absent if only the name changes.
   */
  function editRow(
    imdbId: string,
    edit: Partial<LibraryItem>,
    mark?: LibraryMark,
    item?: LibraryItem,
    // Removing a title's last mark may delete its row, so `removalTime` also stores the edit's time outside the row.
    at = (mark && !edit[mark] ? dates.removalTime : dates.editTime)(imdbId, timesOf(imdbId)),
  ): void {
    const profileId = lists.loadedId();
    const change = mark === 'watched' ? { ...edit, watchedAt: edit.watched ? at : undefined } : edit;
    lists.change(profileId, ({ library }) => {
      if (library.some((row) => row.imdbId === imdbId)) {
        return {
          library: library.map((row) => (row.imdbId === imdbId ? touchLibraryRow({ ...row, ...change }, at) : row)),
        };
      }
      if (!item) return {};
      const unsavedRow = touchLibraryRow({ ...item, ...change, isInLibrary: false, savedAt: null }, at);
      return { library: [unsavedRow, ...library] };
    });
    push.schedule(imdbId, mark ? { [mark]: at } : {});
  }

  function mirrorWatchlist(imdbId: string, type: string | undefined, remove: boolean): void {
    const titleType = titleTypeOf(type);
    if (titleType) delivery.mirrorToSimkl({ kind: 'watchlist', imdbId, type: titleType, remove });
  }

  /** Also deletes the film's finished history row, which would count as watched. */
  function unwatchMovie(imdbId: string, item?: LibraryItem): void {
    const profileId = lists.loadedId();
    const isFinished = (row: HistoryItem) => historyItemKey(row) === historyItemKey({ imdbId }) && isFinishedRow(row);
    const finished = lists.of(profileId).history.filter(isFinished);
    const playedTimes = finished.map(({ watchedAt }) => parseTime(watchedAt));
    const at = dates.removalTime(imdbId, [...timesOf(imdbId), ...playedTimes]);
    editRow(imdbId, { watched: false }, 'watched', item, at);
    lists.change(profileId, ({ history, watchedIndex }) => ({
      history: history.filter((row) => !finished.includes(row)),
      watchedIndex: watchedIndex.filter((key) => key !== imdbId),
    }));
    delivery.deleteOnAccount({ imdbId, isUnwatched: true, at }, isFinished);
  }

  return {
    /** `mirror` also adds the title to the watchlist on Simkl. */
    addToLibrary(item: LibraryItem, { mirror = true } = {}): void {
      const profileId = lists.loadedId();
      const { imdbId } = item;
      const at = dates.editTime(imdbId, timesOf(imdbId));
      const accountId = accountProfileId();
      const cancelled = accountId ? queues.cancelRemoval(accountId, imdbId) : undefined;
      lists.change(profileId, ({ library, cwDismissals }) => {
        const heldRow = library.find((row) => row.imdbId === imdbId);
        const isNewOnWatchlist = item.watchlist === true && heldRow?.watchlist !== true;
        const row: LibraryItem = {
          ...item,
          ...(heldRow && {
            addedAt: heldRow.addedAt ?? item.addedAt,
            isFavorite: heldRow.isFavorite,
            favoritedAt: heldRow.favoritedAt,
            watched: heldRow.watched,
            watchedAt: heldRow.watchedAt,
            seriesMark: heldRow.seriesMark,
            userRating: heldRow.userRating,
            notes: heldRow.notes,
            tags: heldRow.tags,
            watchlist: item.watchlist || heldRow.watchlist,
          }),
          isInLibrary: true,
          savedAt: (heldRow?.isInLibrary !== false && heldRow?.savedAt) || at,
          watchlistedAt: isNewOnWatchlist ? (item.watchlistedAt ?? at) : heldRow?.watchlistedAt,
          updatedAt: at,
        };
        return {
          library: [...library.filter((other) => other !== heldRow), row],
          cwDismissals: cancelDismissal(cwDismissals, cancelled, true),
        };
      });
      // A removal also takes the title off the watchlist. If the removal is cancelled before it was sent, the watchlist
      // change still has to be sent. It keeps the removal's time, so that it doesn't undo a later change by another
      // device.
      const watchlist = item.watchlist ? at : cancelled?.at;
      push.schedule(imdbId, { isInLibrary: at, ...(watchlist && { watchlist }) });
      if (mirror) mirrorWatchlist(imdbId, item.type, false);
    },

    removeFromLibrary(imdbId: string): void {
      const profileId = lists.loadedId();
      const removed = rowOf(imdbId);
      const at = dates.removalTime(imdbId, timesOf(imdbId));
      const accountId = accountProfileId();
      // Keeps a row with unsent edits. A mark that was cleared has to be sent before the removal, or the backend would
      // keep the title because of that mark.
      const isUnsent = accountId !== null && queues.isEdited(accountId, imdbId);
      lists.change(profileId, ({ library, cwDismissals }) => {
        const offWatchlist = library.map((row) =>
          row.imdbId === imdbId && row.watchlist ? { ...row, watchlist: false, watchlistedAt: null } : row,
        );
        const left = applyLibraryRemoval(offWatchlist, imdbId, isUnsent).library;
        return {
          library: left.map((row) => (row.imdbId === imdbId ? touchLibraryRow(row, at) : row)),
          cwDismissals: upsertDismissal(cwDismissals, { imdbId, dismissedAt: at, isRemoval: true }),
        };
      });
      if (rowOf(imdbId)) push.schedule(imdbId, { isInLibrary: at, watchlist: at });
      if (accountId && imdbId) {
        const removal = { imdbId, at };
        queues.libraryDeletes.change(accountId, (deletes) => queuePendingDelete(deletes, removal));
        const deliver = () => delivery.deliverLibraryDelete(accountId, removal, removed?.watchlist === true);
        void push.flush(accountId).then(deliver);
      }
      mirrorWatchlist(imdbId, removed?.type, true);
    },

    toggleFavorite(imdbId: string, item?: LibraryItem): void {
      editRow(imdbId, { isFavorite: !rowOf(imdbId)?.isFavorite }, 'isFavorite', item);
    },

    /** Changes only the title's row. For the player, which saves the history itself. */
    markItemWatched(imdbId: string): void {
      if (rowOf(imdbId)) editRow(imdbId, { watched: true }, 'watched');
    },

    setWatched(
      imdbId: string,
      watched: boolean,
      type: TitleType,
      item?: LibraryItem,
      seriesMark?: LibraryItem['seriesMark'],
    ): void {
      if (type === 'movie' && !watched) unwatchMovie(imdbId, item);
      else editRow(imdbId, { watched, seriesMark }, 'watched', item);
      delivery.mirrorToSimkl({ kind: 'watched', imdbId, type, watched });
      if (type === 'movie') listeners.emitTitleMarked({ imdbId, type, title: rowOf(imdbId)?.title }, watched);
    },

    setLibraryTitle(imdbId: string, title: string): void {
      const wanted = title.trim();
      const row = rowOf(imdbId);
      if (row && wanted && row.title !== wanted) editRow(imdbId, { title: wanted });
    },

    isInLibrary(imdbId: string): boolean {
      const row = rowOf(imdbId);
      return row !== undefined && row.isInLibrary !== false;
    },
  };
}
