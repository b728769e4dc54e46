import type { Clock } from '#/core/clock';
import type { KeyValueStorage } from '#/core/storage';
import type { MarkedTitle } from '../libraryEvents';
import type { LibraryQueues } from '../queues/libraryQueues';
import type { SimklWrite } from '../queues/simklWriteQueue';
import type { SyncService } from '../sync/syncService';
import type { EditClock } from './editClock';
import type { LibraryLists } from './libraryLists';
import type { SnapshotNeed } from './snapshotNeed';

/** Whom an edit tells besides the account. */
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
  emitTitleForgotten(profileId: string, imdbId: string, season?: number, episode?: number): void;
}

/** What the parts of the holder share. */
export interface LibraryDependencies {
  lists: LibraryLists;
  queues: LibraryQueues;
  snapshots: SnapshotNeed;
  sync: SyncService;
  listeners: EditListeners;
  storage: KeyValueStorage;
  /** Dates what is done here. */
  clock: Clock;
  /** Tells what came first in this run, and how long something has waited. */
  monotonicClock: Clock;
  dates: EditClock;
  /**
   * The active profile as the account knows it; null for a guest. Also there while the session can't be restored: what is
   * done then waits in the queues.
   */
  accountProfileId(): string | null;
}
