import type { Clock } from '#/core/clock';
import { createRefusalBackoff } from '#/core/requests/refusalBackoff';
import type { KeyValueStorage } from '#/core/storage';
import { asRecord, isRecord, textsIn } from '#/core/values/records';
import { type HistoryItem, type HistoryUpdateSource, historyItemKey } from '../history/historyItem';
import { isPushableHistoryItem } from '../history/historyProgressRules';
import type { LibraryItem } from '../items/libraryItem';
import type { ChangedMarks, EditedTitle } from '../items/libraryMarks';
import type { LocalEditState } from '../sync/serverChanges';
import {
  cancelTitleDelete,
  deletionKeysFor,
  type HistoryDelete,
  parseHistoryDeletes,
  settleHistoryDeletes,
  titleDeleteOf,
  withoutSuperseded,
} from './pendingHistoryDeletes';
import { type LibraryDelete, parseLibraryDeletes, settlePendingDelete } from './pendingLibraryDeletes';
import { parseSimklQueue, SIMKL_WRITES_KEY, type SimklWriteQueue } from './simklWriteQueue';

/** A row's latest save, which the backend has not accepted yet. */
export type PendingHistoryEntry = HistoryItem & { updateSource?: HistoryUpdateSource };

const isSameSave = (a: HistoryItem, b: HistoryItem) => a.watchedAt === b.watchedAt && a.currentTime === b.currentTime;

/** A stored queue for each profile. */
function createQueue<Queue extends object>(storage: KeyValueStorage, prefix: string, parse: (value: unknown) => Queue) {
  /** Caches the last parsed queue, since playback reads it every few seconds. */
  let last: { text: string | null; queue: Queue } = { text: null, queue: parse(null) };

  function read(profileId: string): Queue {
    const text = storage.getItem(prefix + profileId);
    if (text !== last.text) last = { text, queue: parse(storage.getJSON(prefix + profileId)) };
    return last.queue;
  }

  return {
    read,
    change(profileId: string, edit: (queue: Queue) => Queue): void {
      const queue = edit(read(profileId));
      if (queue === last.queue) return;
      const text = Object.keys(queue).length > 0 ? JSON.stringify(queue) : null;
      if (text === last.text) return;
      if (text) storage.setItem(prefix + profileId, text);
      else storage.removeItem(prefix + profileId);
      last = { text, queue };
    },
  };
}

type PendingHistory = Readonly<Record<string, PendingHistoryEntry>>;
const parseEntries = (value: unknown) => asRecord(value) as PendingHistory;

/** The records that a deletion changes. Unmarking a film also changes its library row. */
const recordsOf = (entry: HistoryDelete) => [historyItemKey(entry), ...(entry.isUnwatched ? [entry.imdbId] : [])];

/** Stands for all titles, since earlier versions of the app did not store which titles were edited. */
const UNKNOWN_TITLES = '*';
/** The edited marks by `imdbId`; null if they are unknown. */
type Edits = Readonly<Record<string, ChangedMarks | null>>;
const parseEdits = (value: unknown): Edits =>
  isRecord(value)
    ? (value as Edits)
    : Object.fromEntries((value === 1 ? [UNKNOWN_TITLES] : textsIn(value)).map((id) => [id, null]));

/** Each profile's writes that the backend has not accepted yet, kept across restarts. */
export function createLibraryQueues(storage: KeyValueStorage, clock: Clock) {
  const history = createQueue(storage, 'pending_history_', parseEntries);
  const historyDeletes = createQueue(storage, 'pending_history_deletes_', parseHistoryDeletes);
  const libraryDeletes = createQueue(storage, 'pending_library_deletes_', parseLibraryDeletes);
  /** Titles with edits that the backend has not accepted yet. */
  const edits = createQueue(storage, 'pending_library_dirty_', parseEdits);
  /** By record, when the backend last responded to a write. Server data requested before then may lack the write. */
  const settledAt = new Map<string, number>();
  /** By row, the `watchedAt` of the last save that the backend responded to. */
  const settledSaves = new Map<string, string>();
  const refusals = createRefusalBackoff(clock);
  const note = (profileId: string, record: string) => {
    settledAt.set(`${profileId} ${record}`, clock.now());
    refusals.forget(`${profileId} ${record}`);
  };
  const waiting = (profileId: string): string[] => [
    ...Object.keys(history.read(profileId)),
    ...historyDeletes.read(profileId).flatMap(recordsOf),
    ...libraryDeletes.read(profileId).map(({ imdbId }) => imdbId),
    ...Object.keys(edits.read(profileId)),
  ];

  return {
    historyDeletes,
    libraryDeletes,
    edits,
    simklWrites: createQueue<SimklWriteQueue>(storage, SIMKL_WRITES_KEY, parseSimklQueue),
    history,

    /**
     * Queues the rows that are worth sending. After a seek or pause, a later autosave keeps that `updateSource`, so
     * that the position still counts as the user's choice.
     */
    queueSaves(profileId: string, rows: readonly HistoryItem[], source: HistoryUpdateSource | undefined): void {
      history.change(profileId, (entries) => {
        const queued = { ...entries };
        for (const row of rows.filter(isPushableHistoryItem)) {
          const key = historyItemKey(row);
          const before = queued[key]?.updateSource;
          const updateSource = before && before !== 'autosave' && source === 'autosave' ? before : (source ?? before);
          queued[key] = { ...row, ...(updateSource && { updateSource }) };
        }
        return queued;
      });
    },

    /** Removes saves that the backend has responded to. A later save of the same row stays queued. */
    settleSaves(profileId: string, rows: readonly HistoryItem[]): void {
      historyDeletes.change(profileId, (deletes) => withoutSuperseded(deletes, rows));
      history.change(profileId, (entries) => {
        const left = { ...entries };
        for (const row of rows) {
          const key = historyItemKey(row);
          note(profileId, key);
          settledSaves.set(`${profileId} ${key}`, row.watchedAt);
          if (left[key] && isSameSave(left[key], row)) delete left[key];
        }
        return left;
      });
    },

    /** Returns whether any save was dropped. */
    dropSaves(profileId: string, isDropped: (entry: PendingHistoryEntry) => boolean): boolean {
      const before = Object.entries(history.read(profileId));
      const kept = before.filter(([, entry]) => !isDropped(entry));
      if (kept.length < before.length) history.change(profileId, () => Object.fromEntries(kept));
      return kept.length < before.length;
    },

    /**
     * Undoes refused marks (`made`): restores the queued saves that they had replaced (`before`). Rows that were saved
     * since keep their new save.
     */
    restoreSaves(profileId: string, rowKeys: Iterable<string>, made: readonly HistoryItem[], before: PendingHistory) {
      const madeOf = new Map(made.map((row) => [historyItemKey(row), row]));
      history.change(profileId, (entries) => {
        const restored = { ...entries };
        for (const key of rowKeys) {
          const [queued, own] = [entries[key], madeOf.get(key)];
          if (queued && !(own && isSameSave(queued, own))) continue;
          if (before[key]) restored[key] = before[key];
          else delete restored[key];
        }
        return restored;
      });
    },

    settleHistoryDeletes(profileId: string, entries: readonly HistoryDelete[]): void {
      for (const record of entries.flatMap(recordsOf)) note(profileId, record);
      historyDeletes.change(profileId, (deletes) => settleHistoryDeletes(deletes, entries));
    },

    /**
     * Cancels the deletion of the row's title, since the row is played again. Some backends ignore when a deletion was
     * made, and would delete the new save too. Returns the cancelled deletion.
     */
    cancelTitleDelete(profileId: string, row: HistoryItem): HistoryDelete | undefined {
      const waiting = titleDeleteOf(historyDeletes.read(profileId), row);
      if (waiting) historyDeletes.change(profileId, (deletes) => cancelTitleDelete(deletes, waiting, row));
      return waiting;
    },

    /** Cancels the queued removal of a title that is saved again, and returns it. */
    cancelRemoval(profileId: string, imdbId: string): LibraryDelete | undefined {
      const waiting = libraryDeletes.read(profileId).find((entry) => entry.imdbId === imdbId);
      if (waiting) libraryDeletes.change(profileId, (deletes) => settlePendingDelete(deletes, waiting));
      return waiting;
    },

    settleRemoval(profileId: string, removal: LibraryDelete): void {
      note(profileId, removal.imdbId);
      libraryDeletes.change(profileId, (deletes) => settlePendingDelete(deletes, removal));
    },

    /** `changes` is keyed by `imdbId`. */
    noteEdits(profileId: string, changes: Readonly<Record<string, ChangedMarks>>): void {
      edits.change(profileId, (titles) => {
        const noted = { ...titles };
        for (const [imdbId, changed] of Object.entries(changes)) {
          if (noted[imdbId] !== null) noted[imdbId] = { ...noted[imdbId], ...changed };
        }
        return noted;
      });
    },
    isEdited(profileId: string, imdbId: string): boolean {
      const titles = edits.read(profileId);
      return imdbId in titles || UNKNOWN_TITLES in titles;
    },
    /** The titles with unsent edits, in their current state. */
    editedTitles(profileId: string, library: readonly LibraryItem[]): readonly EditedTitle[] {
      const titles = edits.read(profileId);
      if (UNKNOWN_TITLES in titles) return library;
      return library
        .filter(({ imdbId }) => imdbId in titles)
        .map((row) => ({ ...row, changed: titles[row.imdbId] ?? undefined }));
    },
    settleEdits(profileId: string, settled: ReadonlySet<string>): void {
      for (const imdbId of settled) note(profileId, imdbId);
      edits.change(profileId, (titles) =>
        Object.fromEntries(Object.entries(titles).filter(([imdbId]) => !settled.has(imdbId))),
      );
    },

    /** Tells for each local record whether the backend knew its current state at `askedAt`. */
    known(profileId: string, askedAt: number): LocalEditState {
      const prefix = `${profileId} `;
      const late = [...settledAt].filter(([record, at]) => at >= askedAt && record.startsWith(prefix));
      const unknown = new Set([
        ...late.map(([record]) => record.slice(prefix.length)),
        ...Object.keys(history.read(profileId)),
        ...historyDeletes.read(profileId).flatMap(recordsOf),
        ...libraryDeletes.read(profileId).map(({ imdbId }) => imdbId),
      ]);
      const edited = edits.read(profileId);
      const refused = new Set(waiting(profileId).filter((record) => refusals.has(prefix + record)));
      return {
        isRefused: (record) => refused.size > 0 && deletionKeysFor(record).some((key) => refused.has(key)),
        hasTitle: (imdbId) => !unknown.has(imdbId) && edited[imdbId] !== null && !(UNKNOWN_TITLES in edited),
        changedMarks: (imdbId) => edited[imdbId] ?? undefined,
        // Also checks the row's season and title, since their deletion may be queued.
        hasRow: (rowKey) => !deletionKeysFor(rowKey).some((key) => unknown.has(key)),
        isReplacing: (rowKey, watchedAt) =>
          rowKey in history.read(profileId) && settledSaves.get(prefix + rowKey) === watchedAt,
      };
    },

    /** `version` is the time of the refused edit. */
    noteRefusal: (profileId: string, record: string, version?: string) =>
      refusals.note(`${profileId} ${record}`, version),
    /** Whether the backend has refused this edit repeatedly, and it is too early for another try. */
    isHeldBack: (profileId: string, record: string, version?: string) =>
      refusals.isTooEarly(`${profileId} ${record}`, version),

    /** Whether anything is queued for the backend. Writes to Simkl don't count. */
    hasUnsent: (profileId: string) => waiting(profileId).length > 0,
    hasRefused: (profileId: string) => waiting(profileId).some((record) => refusals.has(`${profileId} ${record}`)),
    /** Whether anything is queued that the backend has not refused. */
    isSending: (profileId: string) => waiting(profileId).some((record) => !refusals.has(`${profileId} ${record}`)),
  };
}

export type LibraryQueues = ReturnType<typeof createLibraryQueues>;
