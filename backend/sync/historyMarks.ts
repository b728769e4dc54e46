import { type Clock, isoTime, parseTime } from '../clock';
import type { ChangeOrigin } from './changes';
import type { HistoryDeletions } from './historyDeletions';
import type { HistoryRecords } from './historyRecords';
import {
  type HistoryRow,
  isWatched,
  keyOf,
  progressBeforeMark,
  rowKey,
  unfinishedRewatch,
  watchedTime,
} from './historyRow';
import type { EpisodeMarks } from './syncBodies';

/** Marks titles as watched or unwatched without playing them. Later changes to a row win. */
export function createHistoryMarks(records: HistoryRecords, deletions: HistoryDeletions, clock: Clock) {
  /** Removes marks set before `at`. Keeps real viewings, and the position of a title that was started again. */
  function takeBack(origin: ChangeOrigin, profileId: string, keys: string[], at: number) {
    const restored: HistoryRow[] = [];
    const removed: HistoryRow[] = [];
    for (const key of keys) {
      deletions.note(origin, profileId, `mark ${key}`, at);
      const row = records.get(profileId, key);
      const begun = row?.isMark ? unfinishedRewatch(row) : undefined;
      const isMarkedSince = (parseTime(row?.markedAt) ?? 0) > at;
      if (
        row?.isMark &&
        ((begun && !isMarkedSince) || records.untouchedSince(origin, profileId, [row], at).length > 0)
      ) {
        const earlier = begun ?? row.placeBefore;
        if (earlier && !deletions.isDeletedSince(origin, profileId, earlier)) restored.push(earlier);
        else removed.push(row);
      }
      // The device has already removed the row locally, and has to fetch it again.
      else if (row && !row.isMark) records.repeat(origin, profileId, row);
    }
    records.save(origin, profileId, restored);
    records.remove(origin, profileId, removed);
  }

  /** The episodes are dated one millisecond apart, as devices do it, and always later than the row they replace. */
  function markedRows(profileId: string, { imdbId, episodes, title, poster }: EpisodeMarks, at: number): HistoryRow[] {
    const updatedAt = isoTime(clock.now());
    return episodes.map(({ season, episode, runtimeSeconds: seconds }, index) => {
      const kept = records.get(profileId, rowKey(imdbId, season, episode));
      return {
        imdbId,
        type: 'series',
        season,
        episode,
        progress: 100,
        isMark: true,
        ...progressBeforeMark(kept),
        currentTime: seconds ?? 0,
        ...(seconds && { duration: seconds, progressSeconds: seconds, durationSeconds: seconds }),
        watchedAt: isoTime(Math.max(at + index, watchedTime(kept) + 1)),
        updatedAt,
        title: title || null,
        poster: poster || null,
      };
    });
  }

  function saveMarks(origin: ChangeOrigin, profileId: string, rows: HistoryRow[]) {
    const late = rows.filter(
      (row) =>
        watchedTime(row) < deletions.markTakenBackAt(origin, profileId, row) ||
        deletions.isDeletedSince(origin, profileId, row),
    );
    const inTime = rows.filter((row) => !late.includes(row));
    records.save(origin, profileId, inTime);
    // The device has already set the late marks locally. At its next sync, it gets the current rows or their
    // deletions.
    for (const row of late) {
      if (records.get(profileId, keyOf(row))) records.repeat(origin, profileId, row);
      else records.erase(origin, profileId, row, clock.now());
    }
  }

  return {
    takeBack,

    mark(origin: ChangeOrigin, profileId: string, body: EpisodeMarks, at: number) {
      const { imdbId, watched, isMark, episodes } = body;
      if (!watched && isMark) {
        const keys = episodes.map(({ season, episode }) => rowKey(imdbId, season, episode));
        return takeBack(origin, profileId, keys, at);
      }
      const rows = markedRows(profileId, body, at);
      const changed = rows.filter((row, index) => {
        const kept = records.get(profileId, keyOf(row));
        if (!kept) return true;
        if (watched && isWatched(kept)) {
          records.markAgain(origin, profileId, kept, at + index);
          return false;
        }
        return records.untouchedSince(origin, profileId, [kept], watched ? at + index : at).length > 0;
      });
      if (watched) return saveMarks(origin, profileId, changed);
      for (const row of rows) deletions.note(origin, profileId, `row ${keyOf(row)}`, at);
      const unwatched = changed.filter((row) => records.get(profileId, keyOf(row)));
      records.remove(origin, profileId, unwatched, at);
    },
  };
}
