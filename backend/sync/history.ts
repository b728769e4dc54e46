import { type Clock, isoTime } from '../clock';
import type { Store } from '../store/store';
import type { Changes, Writer } from './changes';
import type { Dismissals } from './dismissals';
import { createHistoryDeletions } from './historyDeletions';
import { createHistoryMarks } from './historyMarks';
import { createHistoryRecords } from './historyRecords';
import {
  asBegun,
  type HistoryRow,
  isWatched,
  placeSince,
  rowKey,
  touchedTime,
  watchedTime,
  withoutMark,
} from './historyRow';
import { createImportedHistory } from './importedHistory';
import { keyOfSave, savedRow } from './savedRow';
import type { HistorySave } from './syncBodies';

export type History = ReturnType<typeof createHistory>;
type SaveOutcome = { row: HistoryRow } | { ignoredReason: string; row?: HistoryRow };

interface TitleRemoval {
  imdbId: string;
  season?: number | undefined;
  episode?: number | undefined;
  /** Takes back what was only marked as watched, and leaves what was played. */
  isMark?: boolean | undefined;
  /** When someone did it. */
  at: number;
}

/** What each profile has watched. Devices may tell of it late and in any order: what was done last stands. */
export function createHistory(store: Store, clock: Clock, changes: Changes, dismissals: Dismissals) {
  const records = createHistoryRecords(store, clock, changes);
  const deletions = createHistoryDeletions(store, clock);
  const marks = createHistoryMarks(records, deletions, clock);

  return {
    list: records.list,
    get: (profileId: string, key: string) => records.get(profileId, key) ?? null,
    mark: marks.mark,
    ...createImportedHistory(records, deletions, clock),

    save(writer: Writer, profileId: string, body: HistorySave): SaveOutcome {
      const kept = records.get(profileId, keyOfSave(body));
      let row = savedRow(body, kept, isoTime(clock.now()));
      const savedAt = watchedTime(row);
      const place = row.isMark ? placeSince(row) : undefined;
      const takenBackAt = deletions.markTakenBackAt(writer, profileId, row);
      // The device may not have heard yet that the mark was taken back.
      if (place && takenBackAt > 0 && !kept?.isMark) row = place;
      else if (row.isMark && savedAt < takenBackAt) return { ignoredReason: 'stale_delete_tombstone' };
      if (deletions.isDeletedSince(writer, profileId, row)) return { ignoredReason: 'stale_delete_tombstone' };
      if (kept && watchedTime(kept) > savedAt) {
        // A tablet without a network played it before somebody marked it as watched on a phone. Left half-way, that is
        // the place which the mark covers; played to the end, it was really seen and needs no mark.
        const isCovered = kept.isMark && place && !deletions.isDeletedSince(writer, profileId, place);
        if (isCovered) records.save(writer, profileId, [{ ...kept, placeBefore: place }]);
        else if (kept.isMark && !row.isMark) {
          const markedAt = isoTime(touchedTime(kept));
          records.save(writer, profileId, [placeSince(kept) ? withoutMark(kept) : { ...row, markedAt }]);
        }
        return { ignoredReason: 'newer_save_exists', row: kept };
      }
      if (body.isMark && kept && isWatched(kept) && !kept.isMark) {
        // A mark that was made without a network adds nothing to what was really seen meanwhile.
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
      // Begun again since, the film has a place to go on.
      const begun = asBegun(row);
      const isUntouched = records.untouchedSince(writer, profileId, [row], at).length > 0;
      if (isUntouched || deletions.isDeletedSince(writer, profileId, begun)) records.remove(writer, profileId, [row]);
      else if (!isWatched(begun)) records.save(writer, profileId, [begun]);
    },

    /**
     * With an episode, that row goes. For a whole title only what is unfinished goes, since what was watched stays
     * watched; this is how the app takes a title off "continue watching". What was played since `at` stays.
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
      changes.tell(writer, { resource: 'history', profileId, data: null });
    },
  };
}
