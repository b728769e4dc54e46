import { type Clock, isoTime } from '../clock';
import type { ChangeOrigin } from './changes';
import type { HistoryDeletions } from './historyDeletions';
import type { HistoryRecords } from './historyRecords';
import { type HistoryRow, keyOf } from './historyRow';

/** A film or episode that was watched outside this app, as a tracker reports it. */
export interface WatchedElsewhere {
  imdbId: string;
  type: 'movie' | 'series';
  title: string;
  poster: string;
  season?: number;
  episode?: number;
  episodeTitle?: string;
  runtimeSeconds: number;
  /** Percent. */
  progress: number;
  at: string;
}

/** History from trackers. It is saved without a `deviceId`, so that all devices are notified. */
export function createHistoryImport(records: HistoryRecords, deletions: HistoryDeletions, clock: Clock) {
  return {
    /** Adds the titles that the profile doesn't have, except those that it deleted after they were watched. */
    importFrom(origin: ChangeOrigin, profileId: string, tracker: string, watched: WatchedElsewhere[]) {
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
        (row) => !records.get(profileId, keyOf(row)) && !deletions.isDeletedSince(origin, profileId, row),
      );
      records.save({ ...origin, deviceId: null }, profileId, fresh);
    },

    removeImported(origin: ChangeOrigin, profileId: string, tracker: string) {
      const imported = records.list(profileId).filter((row) => row.externalSource === tracker);
      records.remove({ ...origin, deviceId: null }, profileId, imported);
      // Also deletes imported rows that a mark has replaced, since removing the mark would restore them.
      for (const { placeBefore, ...row } of records.list(profileId)) {
        if (placeBefore?.externalSource === tracker) records.saveQuietly(profileId, row);
      }
    },
  };
}
