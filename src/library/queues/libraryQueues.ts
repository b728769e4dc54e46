import type { Clock } from '#/core/clock';
import type { KeyValueStorage } from '#/core/storage';
import { asRecord } from '#/core/values/records';
import { type HistoryItem, type HistoryUpdateSource, historyItemKey } from '../history/historyItem';
import { isPushableHistoryItem } from '../history/historyProgressRules';
import { type HistoryDelete, parseHistoryDeletes } from './pendingHistoryDeletes';
import { type LibraryDelete, parseLibraryDeletes, settlePendingDelete } from './pendingLibraryDeletes';
import { parseSimklQueue, type SimklWriteQueue } from './simklWriteQueue';

/** The last save of a row that the account has not accepted yet. */
type PendingHistoryEntry = HistoryItem & { updateSource?: HistoryUpdateSource };

const isSameSave = (a: HistoryItem, b: HistoryItem) => a.watchedAt === b.watchedAt && a.currentTime === b.currentTime;

/** A value of the store for each profile. An empty one is not kept. */
function createQueue<Queue extends object>(storage: KeyValueStorage, prefix: string, parse: (value: unknown) => Queue) {
  /** The last one that was read: a save while watching looks at it every few seconds. */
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

const parseEntries = (value: unknown): Readonly<Record<string, PendingHistoryEntry>> =>
  asRecord(value) as Record<string, PendingHistoryEntry>;

/** The writes that the account has not accepted yet, for each profile. They outlive the app's run. */
export function createLibraryQueues(storage: KeyValueStorage, clock: Clock) {
  const history = createQueue(storage, 'pending_history_', parseEntries);
  /** Rows that the account accepted in this run, and when: what it told before that does not know them. */
  const accepted = new Map<string, number>();
  const libraryDeletes = createQueue<readonly LibraryDelete[]>(
    storage,
    'pending_library_deletes_',
    parseLibraryDeletes,
  );
  /** Likewise the removals of titles that it answered. */
  const answeredRemovals = new Map<string, { removal: LibraryDelete; answeredAt: number }>();
  const dirtyKey = (profileId: string) => `pending_library_dirty_${profileId}`;
  const isDirty = (profileId: string) => storage.getItem(dirtyKey(profileId)) === '1';
  const edits = new Map<string, number>();
  const cleanedAt = new Map<string, number>();

  const historyDeletes = createQueue<readonly HistoryDelete[]>(
    storage,
    'pending_history_deletes_',
    parseHistoryDeletes,
  );

  return {
    historyDeletes,
    libraryDeletes,
    simklWrites: createQueue<SimklWriteQueue>(storage, 'pending_simkl_writes_', parseSimklQueue),
    history,

    /**
     * Keeps the save until the account has it. A position that the user chose stays one, also when the next save of the
     * row only follows the clock. Answers how the save came about; nothing for a row that is not worth sending.
     */
    queueSave(
      profileId: string,
      row: HistoryItem,
      source: HistoryUpdateSource | undefined,
    ): HistoryUpdateSource | undefined {
      if (!isPushableHistoryItem(row)) return undefined;
      const key = historyItemKey(row);
      const queued = history.read(profileId)[key]?.updateSource;
      const updateSource = queued && queued !== 'autosave' && source === 'autosave' ? queued : (source ?? queued);
      history.change(profileId, (entries) => ({
        ...entries,
        [key]: { ...row, ...(updateSource && { updateSource }) },
      }));
      return updateSource;
    },

    /** Only the answer to this very save settles it: a later one of the row still has to be sent. */
    settleSave(profileId: string, row: HistoryItem): void {
      const key = historyItemKey(row);
      accepted.set(`${profileId} ${key}`, clock.now());
      history.change(profileId, (entries) => {
        const { [key]: queued, ...others } = entries;
        return queued && isSameSave(queued, row) ? others : entries;
      });
    },

    dropSaves(profileId: string, isDropped: (entry: PendingHistoryEntry) => boolean): void {
      history.change(profileId, (entries) =>
        Object.fromEntries(Object.entries(entries).filter(([, entry]) => !isDropped(entry))),
      );
    },

    /** The queue as it was before this save, unless a later one of the row took its place. */
    revertSave(profileId: string, row: HistoryItem, before: Readonly<Record<string, PendingHistoryEntry>>): void {
      const key = historyItemKey(row);
      history.change(profileId, (entries) => {
        const { [key]: queued, ...others } = entries;
        if (!queued || !isSameSave(queued, row)) return entries;
        return { ...others, ...(before[key] && { [key]: before[key] }) };
      });
    },

    /** The rows of which the account had not heard yet when it was asked. */
    unconfirmedKeys(profileId: string, askedAt: number): Set<string> {
      const prefix = `${profileId} `;
      const since = [...accepted].filter(([key, at]) => key.startsWith(prefix) && at >= askedAt);
      return new Set([...Object.keys(history.read(profileId)), ...since.map(([key]) => key.slice(prefix.length))]);
    },

    settleRemoval(profileId: string, removal: LibraryDelete): void {
      answeredRemovals.set(`${profileId} ${removal.imdbId}`, { removal, answeredAt: clock.now() });
      libraryDeletes.change(profileId, (deletes) => settlePendingDelete(deletes, removal));
    },
    /** The title's removal, if the account may not have heard of it yet when it was asked. */
    removalAnsweredSince(profileId: string, imdbId: string, askedAt: number): LibraryDelete | undefined {
      const answered = answeredRemovals.get(`${profileId} ${imdbId}`);
      return answered && answered.answeredAt >= askedAt ? answered.removal : undefined;
    },

    /** Whether the account has not heard of all yet. Trackers do not count. */
    hasUnsent: (profileId: string) =>
      isDirty(profileId) ||
      [history, historyDeletes, libraryDeletes].some((queue) => Object.keys(queue.read(profileId)).length > 0),

    isLibraryDirty: isDirty,
    markLibraryDirty(profileId: string): void {
      edits.set(profileId, (edits.get(profileId) ?? 0) + 1);
      storage.setItem(dirtyKey(profileId), '1');
    },
    /** To be called before the library is sent. The answer says that it arrived; an edit made meanwhile is still unsent. */
    beginLibraryPush(profileId: string): () => void {
      const sent = edits.get(profileId);
      return () => {
        if (edits.get(profileId) !== sent) return;
        storage.removeItem(dirtyKey(profileId));
        cleanedAt.set(profileId, clock.now());
      };
    },
    /** Whether the account had heard of the whole library when it was asked. */
    wasLibraryCleanAt: (profileId: string, askedAt: number) =>
      !isDirty(profileId) && (cleanedAt.get(profileId) ?? 0) < askedAt,
  };
}

export type LibraryQueues = ReturnType<typeof createLibraryQueues>;
