import type { HistoryItem } from '../history/historyItem';
import type { LibraryItem } from '../items/libraryItem';

/** A change on the account, received over the socket or fetched. */
export interface SyncEvent {
  resource: string;
  /** Null for changes of the whole account. */
  profileId: string | null;
  /** The record, `{ id, deleted: true }`, or null if only the resource is known. */
  data: Record<string, unknown> | null;
  senderDeviceId?: string | null;
  /** When the request was sent, by the monotonic clock. The backend did not know edits that were made here later. */
  askedAt?: number;
}

/** One of the backend's numbered changes. */
export interface SyncRevision {
  revision: number;
  resource: string;
  resourceId: string;
  /** "delete", or any other value for a record that was written. */
  operation: string;
  data: unknown;
}

export interface SyncSnapshot {
  data: SnapshotData;
  serverTime: string;
  /** The last revision that the snapshot includes. */
  highWaterRevision: number;
}

export interface SnapshotData {
  library?: LibraryItem[];
  history?: HistoryItem[];
  settings?: { values?: Record<string, unknown> | null };
}
