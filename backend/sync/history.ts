import { type Clock, isoTime } from '../clock';
import type { Store } from '../store/store';
import type { Changes, Writer } from './changes';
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
  season?: number | undefined;
  episode?: number | undefined;
  /** Removes only the watched mark, and keeps what was played. */
  isMark?: boolean | undefined;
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

    save(writer: Writer, profileId: string, body: HistorySave): SaveOutcome {
      const kept = records.get(profileId, keyOfSave(body));
      let row = mergeSave(body, kept, isoTime(clock.now()));
      const savedAt = watchedTime(row);
      const place = row.isMark ? unfinishedRewatch(row) : undefined;
      const takenBackAt = deletions.markTakenBackAt(writer, profileId, row);
      // The device may not know yet that the mark was removed. The title's new position is then saved without the mark.
      if (place && takenBackAt > 0 && !kept?.isMark) row = place;
      else if (row.isMark && savedAt < takenBackAt) return { ignoredReason: 'stale_delete_tombstone' };
      if (deletions.isDeletedSince(writer, profileId, row)) return { ignoredReason: 'stale_delete_tombstone' };
      if (kept && watchedTime(kept) > savedAt) {
        // An older save, for example from a tablet that was offline, arrives after the title was marked as watched. An
        // unfinished position is stored in the mark's row as `placeBefore`. A finished viewing replaces the mark.
        const isCovered = kept.isMark && place && !deletions.isDeletedSince(writer, profileId, place);
        if (isCovered) records.save(writer, profileId, [{ ...kept, placeBefore: place }]);
        else if (kept.isMark && !row.isMark) {
          const markedAt = isoTime(touchedTime(kept));
          records.save(writer, profileId, [unfinishedRewatch(kept) ? withoutMark(kept) : { ...row, markedAt }]);
        }
        return { ignoredReason: 'newer_save_exists', row: kept };
      }
      if (body.isMark && kept && isWatched(kept) && !kept.isMark) {
        // The title was already watched in a player, so only the time of the mark is stored.
        if (!place) {
          records.markAgain(writer, profileId, kept, savedAt);
          return { ignoredReason: 'already_watched', row: kept };
        }
        row.isMark = false;
      }
      records.save(writer, profileId, [row]);
      return { row };
    },

    unwatchMovie(writer: Writer, profileId: string, imdbId: string, at: number) {
      const row = records.get(profileId, rowKey(imdbId));
      deletions.note(writer, profileId, `finished ${imdbId}`, at);
      if (!row || !isWatched(row)) return;
      // If the film was started again since it was watched, its position is kept.
      const begun = withResumeProgress(row);
      const isUntouched = records.untouchedSince(writer, profileId, [row], at).length > 0;
      if (isUntouched || deletions.isDeletedSince(writer, profileId, begun)) records.remove(writer, profileId, [row]);
      else if (!isWatched(begun)) records.save(writer, profileId, [begun]);
    },

    /**
     * With `season` and `episode`, deletes that episode. Otherwise deletes only the unfinished rows of the title: the
     * app uses this to remove a title from "continue watching", and watched episodes stay watched. Rows that were
     * played after `at` stay.
     */
    delete(writer: Writer, profileId: string, { imdbId, season, episode, isMark, at }: TitleRemoval) {
      if (isMark) return marks.takeBack(writer, profileId, [rowKey(imdbId, season, episode)], at);
      const ofTitle = records.list(profileId).filter((row) => row.imdbId === imdbId);
      if (season === undefined && episode === undefined) {
        deletions.note(writer, profileId, `unfinished ${imdbId}`, at);
        const unfinished = ofTitle.filter((row) => row.duration && !isWatched(row));
        records.remove(writer, profileId, records.untouchedSince(writer, profileId, unfinished, at), at);
        dismissals.dismiss(writer, profileId, imdbId, at);
        return;
      }
      const wanted = ofTitle.filter(
        (row) => (season ?? row.season) === row.season && (episode ?? row.episode) === row.episode,
      );
      if (season !== undefined && episode !== undefined) {
        deletions.note(writer, profileId, `row ${rowKey(imdbId, season, episode)}`, at);
      }
      records.remove(writer, profileId, records.untouchedSince(writer, profileId, wanted, at), at);
    },

    clear(writer: Writer, profileId: string, at: number) {
      deletions.note(writer, profileId, 'all', at);
      for (const row of records.untouchedSince(writer, profileId, records.list(profileId), at)) {
        records.erase(writer, profileId, row, clock.now());
      }
      changes.emit(writer, { resource: 'history', profileId, data: null });
    },
  };
}
