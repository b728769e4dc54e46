import type { HistoryItem } from '../history/historyItem';
import type { LibraryItem } from '../items/libraryItem';

/** Something that changed on the account: heard live, or found out by asking. */
export interface SyncEvent {
  resource: string;
  /** Null for what belongs to the whole account. */
  profileId: string | null;
  /** The record, a mark of its deletion, or null when only the fact is known. */
  data: Record<string, unknown> | null;
  senderDeviceId?: string | null;
  /** When this device asked, by its steady clock: it may have made changes since that the account had not heard of. */
  askedAt?: number;
}

/** One change of the account's numbered list of changes. */
export interface SyncRevision {
  revision: number;
  resource: string;
  resourceId: string;
  /** "delete", or anything else for a record that was written. */
  operation: string;
  data: unknown;
}

export interface SyncSnapshot {
  data: SnapshotData;
  serverTime: string;
  /** The last change that is in it. */
  highWaterRevision: number;
}

/** All that the account has of a profile. */
export interface SnapshotData {
  library?: LibraryItem[];
  history?: HistoryItem[];
  settings?: { values?: Record<string, unknown> | null };
}
