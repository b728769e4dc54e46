import { GUEST_PROFILE_ID } from '#/core/session/guestProfile';
import { parseTime } from '#/core/values/times';
import { type CwDismissal, newestActivityByTitle, removeUnfinishedRowsOf } from '../history/continueWatchingDismissals';
import { rowsOnlyInIndex } from '../history/historyLimit';
import type { LibraryItem } from '../items/libraryItem';
import { LIBRARY_MARKS } from '../items/libraryMarks';
import { emitGuestAdopted } from '../libraryEvents';
import { queueHistoryDeletes } from '../queues/pendingHistoryDeletes';
import { queuePendingDelete } from '../queues/pendingLibraryDeletes';
import type { LibraryDependencies } from './libraryDependencies';

/** Moves a guest's lists to their new account's profile, and queues all of them for the backend. */
export function adoptGuestData({ lists, queues }: LibraryDependencies, profileId: string): void {
  emitGuestAdopted(profileId);
  const gathered = lists.of(GUEST_PROFILE_ID);
  const { library, history } = gathered;
  const watchedAt = newestActivityByTitle(history);
  const isSaved = (imdbId: string) => library.some((row) => row.imdbId === imdbId && row.isInLibrary !== false);
  const cwDismissals = gathered.cwDismissals
    // Leaves out dismissals whose title was watched again since, as they no longer hide it.
    .filter(
      ({ imdbId, dismissedAt }) => (watchedAt.get(imdbId) ?? Number.POSITIVE_INFINITY) <= (parseTime(dismissedAt) ?? 0),
    )
    // Earlier versions did not store `isRemoval` (removed from the library). Remaining unfinished rows show it, since a
    // removal from Continue Watching deletes them.
    .map((dismissal): CwDismissal => {
      const isHiding = removeUnfinishedRowsOf(history, dismissal.imdbId) !== history;
      return isHiding ? { ...dismissal, isRemoval: true } : dismissal;
    })
    .filter(({ imdbId, isRemoval }) => !isRemoval || !isSaved(imdbId));
  lists.change(profileId, () => ({ ...gathered, cwDismissals }));
  const changedMarks = ({ updatedAt, addedAt, ...row }: LibraryItem) =>
    Object.fromEntries(LIBRARY_MARKS.filter((mark) => row[mark]).map((mark) => [mark, updatedAt ?? addedAt]));
  queues.noteEdits(profileId, Object.fromEntries(library.map((row) => [row.imdbId, changedMarks(row)])));
  // The watched index doesn't tell whether an episode was played or marked. Episodes that were cut from the history count
  // as marked if the history still has a mark of their series.
  const marked = new Set(history.filter(({ isMark }) => isMark).map(({ imdbId }) => imdbId));
  const cut = rowsOnlyInIndex(gathered).map((row) => (marked.has(row.imdbId) ? { ...row, isMark: true } : row));
  queues.queueSaves(profileId, [...history, ...cut], 'autosave');
  for (const { imdbId, dismissedAt: at, isRemoval } of cwDismissals) {
    if (isRemoval) queues.libraryDeletes.change(profileId, (deletes) => queuePendingDelete(deletes, { imdbId, at }));
    else queues.historyDeletes.change(profileId, (deletes) => queueHistoryDeletes(deletes, [{ imdbId, at }]));
  }
}
