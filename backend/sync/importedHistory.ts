import { type Clock, isoTime } from '../clock';
import type { Writer } from './changes';
import type { HistoryDeletions } from './historyDeletions';
import type { HistoryRecords } from './historyRecords';
import { type HistoryRow, keyOf } from './historyRow';

/** A film or episode that someone watched without this app, as another service tells of it. */
export interface WatchedElsewhere {
  imdbId: string;
  type: 'movie' | 'series';
  title: string;
  poster: string;
  season?: number;
  episode?: number;
  episodeTitle?: string;
  runtimeSeconds: number;
  /** Percent; 100 for what was seen to its end. */
  progress: number;
  at: string;
}

/** What a history has from trackers. No device has done it for itself, so all of them are told. */
export function createImportedHistory(records: HistoryRecords, deletions: HistoryDeletions, clock: Clock) {
  return {
    /** Takes what a tracker knows. What this account knows already stands. */
    importFrom(writer: Writer, profileId: string, tracker: string, watched: WatchedElsewhere[]) {
      const updatedAt = isoTime(clock.now());
      const rows = watched.map(({ runtimeSeconds, progress, at, ...info }): HistoryRow => {
        const seconds = Math.round((runtimeSeconds * progress) / 100);
        return {
          ...info,
          progress,
          currentTime: seconds,
          duration: runtimeSeconds,
          progressSeconds: seconds,
          durationSeconds: runtimeSeconds,
          watchedAt: at,
          updatedAt,
          externalSource: tracker,
        };
      });
      const fresh = rows.filter(
        (row) => !records.get(profileId, keyOf(row)) && !deletions.isDeletedSince(writer, profileId, row),
      );
      records.save({ ...writer, deviceId: null }, profileId, fresh);
    },

    removeImported(writer: Writer, profileId: string, tracker: string) {
      const imported = records.list(profileId).filter((row) => row.externalSource === tracker);
      records.remove({ ...writer, deviceId: null }, profileId, imported);
      // Nor does it come back from under a mark.
      for (const { placeBefore, ...row } of records.list(profileId)) {
        if (placeBefore?.externalSource === tracker) records.saveQuietly(profileId, row);
      }
    },
  };
}
