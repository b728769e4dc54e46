import { type Clock, isoTime } from '../clock';
import type { Store } from '../store/store';
import type { ChangeOrigin, Changes } from './changes';
import type { Dismissals } from './dismissals';
import { createHistoryDeletions } from './historyDeletions';
import { createHistoryImport } from './historyImport';
import { createHistoryMarks } from './historyMarks';
import { createHistoryRecords } from './historyRecords';
import {
  type HistoryRow,
  isWatched,
  rowKey,
  touchedTime,
  unfinishedRewatch,
  watchedTime,
  withoutMark,
  withResumeProgress,
} from './historyRow';
import { keyOfSave, mergeSave } from './mergeSave';
import type { HistorySave } from './syncBodies';

export type History = ReturnType<typeof createHistory>;
type SaveOutcome = { row: HistoryRow } | { ignoredReason: string; row?: HistoryRow };

interface TitleRemoval {
  imdbId: string;
  season?: number;
  episode?: number;
  /** Removes only the watched mark, and keeps what was played. */
  isMark?: boolean;
  at: number;
}

/** Each profile's watch history. Devices may send changes late and in any order: the latest by date wins. */
export function createHistory(store: Store, clock: Clock, changes: Changes, dismissals: Dismissals) {
  const records = createHistoryRecords(store, clock, changes);
  const deletions = createHistoryDeletions(store, clock);
  const marks = createHistoryMarks(records, deletions, clock);

  return {
    list: records.list,
    get: (profileId: string, key: string) => records.get(profileId, key) ?? null,
    mark: marks.mark,
    ...createHistoryImport(records, deletions, clock),

    save(origin: ChangeOrigin, profileId: string, body: HistorySave): SaveOutcome {
      const kept = records.get(profileId, keyOfSave(body));
      let row = mergeSave(body, kept, isoTime(clock.now()));
      const savedAt = watchedTime(row);
      const unfinished = row.isMark ? unfinishedRewatch(row) : undefined;
      const takenBackAt = deletions.markTakenBackAt(origin, profileId, row);
      // The device may not know yet that the mark was removed. The title's new position is then saved without the mark.
      if (unfinished && takenBackAt > 0 && !kept?.isMark) row = unfinished;
      else if (row.isMark && savedAt < takenBackAt) return { ignoredReason: 'stale_delete_tombstone' };
      if (deletions.isDeletedSince(origin, profileId, row)) return { ignoredReason: 'stale_delete_tombstone' };
      if (kept && watchedTime(kept) > savedAt) {
        // An older save, for example from a tablet that was offline, arrives after the title was marked as watched. An
        // unfinished position is stored in the mark's row as `placeBefore`. A finished viewing replaces the mark.
        const isCovered = kept.isMark && unfinished && !deletions.isDeletedSince(origin, profileId, unfinished);
        if (isCovered) records.save(origin, profileId, [{ ...kept, placeBefore: unfinished }]);
        else if (kept.isMark && !row.isMark) {
          const markedAt = isoTime(touchedTime(kept));
          records.save(origin, profileId, [unfinishedRewatch(kept) ? withoutMark(kept) : { ...row, markedAt }]);
        }
        return { ignoredReason: 'newer_save_exists', row: kept };
      }
      if (body.isMark && kept && isWatched(kept) && !kept.isMark) {
        // The title was already watched in a player, so only the time of the mark is stored.
        if (!unfinished) {
          records.markAgain(origin, profileId, kept, savedAt);
          return { ignoredReason: 'already_watched', row: kept };
        }
        row.isMark = false;
      }
      records.save(origin, profileId, [row]);
      return { row };
    },

    unwatchMovie(origin: ChangeOrigin, profileId: string, imdbId: string, at: number) {
      const row = records.get(profileId, rowKey(imdbId));
      deletions.note(origin, profileId, `finished ${imdbId}`, at);
      if (!row || !isWatched(row)) return;
      // If the film was started again since it was watched, its position is kept.
      const begun = withResumeProgress(row);
      const isUntouched = records.untouchedSince(origin, profileId, [row], at).length > 0;
      if (isUntouched || deletions.isDeletedSince(origin, profileId, begun)) records.remove(origin, profileId, [row]);
      else if (!isWatched(begun)) records.save(origin, profileId, [begun]);
    },

    /**
     * With `season` and `episode`, deletes that episode. Otherwise deletes only the unfinished rows of the title: the
     * app uses this to remove a title from "continue watching", and watched episodes stay watched. Rows that were
     * played after `at` stay.
     */
    delete(origin: ChangeOrigin, profileId: string, { imdbId, season, episode, isMark, at }: TitleRemoval) {
      if (isMark) return marks.takeBack(origin, profileId, [rowKey(imdbId, season, episode)], at);
      const ofTitle = records.list(profileId).filter((row) => row.imdbId === imdbId);
      if (season === undefined && episode === undefined) {
        deletions.note(origin, profileId, `unfinished ${imdbId}`, at);
        const unfinished = ofTitle.filter((row) => row.duration && !isWatched(row));
        records.remove(origin, profileId, records.untouchedSince(origin, profileId, unfinished, at), at);
        dismissals.dismiss(origin, profileId, imdbId, at);
        return;
      }
      const wanted = ofTitle.filter(
        (row) => (season ?? row.season) === row.season && (episode ?? row.episode) === row.episode,
      );
      if (season !== undefined && episode !== undefined) {
        deletions.note(origin, profileId, `row ${rowKey(imdbId, season, episode)}`, at);
      }
      records.remove(origin, profileId, records.untouchedSince(origin, profileId, wanted, at), at);
    },

    clear(origin: ChangeOrigin, profileId: string, at: number) {
      deletions.note(origin, profileId, 'all', at);
      for (const row of records.untouchedSince(origin, profileId, records.list(profileId), at)) {
        records.erase(origin, profileId, row, clock.now());
      }
      changes.emit(origin, { resource: 'history', profileId, data: null });
    },
  };
}
