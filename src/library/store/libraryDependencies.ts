import type { Clock } from '#/core/clock';
import type { KeyValueStorage } from '#/core/storage';
import type { MarkedTitle } from '../libraryEvents';
import type { LibraryQueues } from '../queues/libraryQueues';
import type { SimklWrite } from '../queues/simklWriteQueue';
import type { SyncService } from '../sync/syncService';
import type { EditClock } from './editClock';
import type { LibraryLists } from './libraryLists';
import type { RequiredSnapshots } from './requiredSnapshots';

/** Simkl, and listeners within the app. They are notified of edits, which the backend gets separately. */
export interface EditListeners {
  simkl: {
    markWatched(body: { imdbId: string; type: SimklWrite['type']; watched: boolean }): Promise<unknown>;
    watchlistSync(body: {
      to: 'plantowatch';
      items: { imdbId: string; type: SimklWrite['type'] }[];
      remove: boolean;
    }): Promise<unknown>;
  };
  emitTitleMarked(title: MarkedTitle, watched: boolean): void;
  emitHistoryRemoved(profileId: string, imdbId: string, season?: number, episode?: number): void;
}

export interface LibraryDependencies {
  lists: LibraryLists;
  queues: LibraryQueues;
  snapshots: RequiredSnapshots;
  sync: SyncService;
  listeners: EditListeners;
  storage: KeyValueStorage;
  /** Wall-clock time, for the dates of edits. */
  clock: Clock;
  /** For delays and for the order of requests, which a change of the device's time must not affect. */
  monotonicClock: Clock;
  dates: EditClock;
  /**
   * The active profile's id on the backend; null for a guest. Stays set while the session can't be restored, so that
   * edits are queued.
   */
  accountProfileId(): string | null;
}
