import { isRecord } from '#/core/records';
import { failureWords } from '#/core/requests/requestClient';
import type { AddonSyncEvent, ProfileSyncEvent, SettingsSyncEvent } from '#/core/syncBuses';
import { timeOf } from '#/core/times';
import { parseDismissal, upsertDismissal } from '../history/continueWatchingDismissals';
import { type HistoryItem, historyItemKey } from '../history/historyItem';
import { isPushableHistoryItem } from '../history/historyProgressRules';
import { keepIfSame, reconcileWatchedIndex } from '../history/watchedIndexRules';
import type { LibraryItem } from '../items/libraryItem';
import { markHiding, withoutPendingDeletes } from '../queues/pendingHistoryDeletes';
import { denyTitles, isSavedAnew } from '../queues/pendingLibraryDeletes';
import {
  applyHistoryDelta,
  applyIndexDelta,
  applyLibraryDelta,
  isEmptyDelta,
  mergeHistory,
  mergeLibrary,
  reduceRevisions,
} from '../sync/libraryHistoryMerge';
import type { SnapshotData, SyncEvent, SyncRevision } from '../sync/syncRecords';
import { cancelRemoval, type LibraryDependencies } from './libraryDependencies';
import type { LibraryPush } from './libraryPush';

/** Passes changes on to the holders of add-ons, settings and profiles. */
export interface SyncEmitters {
  emitAddonSync(event: AddonSyncEvent): Promise<void>;
  emitSettingsSync(event: SettingsSyncEvent): Promise<void>;
  emitProfileSync(event: ProfileSyncEvent): Promise<void>;
}

const lastSyncKey = (profileId: string) => `kinzo.library.lastSyncAt.${profileId}`;
const deltaReadyKey = (profileId: string) => `kinzo.sync.deltaReady.${profileId}`;

/** The account may write null for the season and episode of a film; here they are absent. */
function withoutNullEpisode(row: HistoryItem): HistoryItem {
  if (row.season !== null && row.episode !== null) return row;
  const { season, episode, ...rest } = row;
  return { ...rest, ...(season != null && { season }), ...(episode != null && { episode }) };
}

export interface SyncEventServices extends SyncEmitters {
  activeProfileId(): string | null;
  push: LibraryPush;
  pull(): void;
  /** Not to be waited for: whoever asks for changes waits for this holder to apply them. */
  pullRevisions(): Promise<void>;
}

interface Revisions {
  changes?: SyncRevision[];
  hasMore?: boolean;
}

/** Takes over what the sync engine hears of the account, and passes on what belongs to other holders. */
export function createLibrarySyncEvents(dependencies: LibraryDependencies, services: SyncEventServices) {
  const { lists, queues, storage, clock } = dependencies;
  const { activeProfileId, push, pull, pullRevisions, emitAddonSync, emitSettingsSync, emitProfileSync } = services;

  /** Saves that the account has not heard of belong to the device's history, whatever became of that. */
  const unsentRows = (profileId: string): HistoryItem[] =>
    Object.values(queues.history.read(profileId))
      .filter(isPushableHistoryItem)
      .map(({ updateSource: _, ...row }) => row);

  function withoutRemovedRows(profileId: string, accountRows: readonly HistoryItem[]): readonly HistoryItem[] {
    const rows = accountRows.map(withoutNullEpisode);
    const deletes = queues.historyDeletes.read(profileId);
    if (deletes.length > 0) queues.historyDeletes.change(profileId, (entries) => markHiding(entries, rows));
    return withoutPendingDeletes(rows, deletes);
  }

  /**
   * Titles that were taken out here stay out while the account does not know it. One that someone saved anew since is
   * back: it counts as known here, or it would be taken for one of those that were removed long ago.
   */
  function withoutRemovedTitles(profileId: string, rows: readonly LibraryItem[]) {
    const deletes = new Map(queues.libraryDeletes.read(profileId).map((entry) => [entry.imdbId, entry]));
    // One that the account keeps only for its other marks is out already.
    const removed = rows.filter(({ imdbId, isInLibrary }) => isInLibrary !== false && deletes.has(imdbId));
    const back = removed.filter((row) => isSavedAnew(row, deletes.get(row.imdbId)!));
    const denied = new Set(removed.filter((row) => !back.includes(row)).map(({ imdbId }) => imdbId));
    for (const { imdbId } of back) cancelRemoval(dependencies, profileId, imdbId);
    queues.libraryDeletes.change(profileId, (entries) => denyTitles(entries, denied));
    return {
      rows: denied.size > 0 ? rows.filter(({ imdbId }) => !denied.has(imdbId)) : rows,
      withBack: (library: readonly LibraryItem[]) => [...back, ...library],
    };
  }

  function applySnapshot(profileId: string, data: SnapshotData & { reset?: boolean }, at: string, askedAt: number) {
    const { reset = false } = data;
    const { rows: accountLibrary, withBack } = withoutRemovedTitles(profileId, data.library ?? []);
    const accountHistory = withoutRemovedRows(profileId, data.history ?? []);
    const lastSyncAt = storage.getItem(lastSyncKey(profileId));
    const isComplete = queues.wasLibraryCleanAt(profileId, askedAt);
    if (reset) push.forgetAll();
    push.remember(accountLibrary);
    const unconfirmed = queues.unconfirmedKeys(profileId, askedAt);
    const accountKeys = new Set(accountHistory.map(historyItemKey));
    // The merge goes by the row's time, and would keep one that a clock ahead of the account's has dated.
    const isDeletedSince = (row: HistoryItem) =>
      lastSyncAt !== null &&
      (row.updatedAt !== undefined || isPushableHistoryItem(row)) &&
      !accountKeys.has(historyItemKey(row)) &&
      !unconfirmed.has(historyItemKey(row));
    lists.change(profileId, ({ library, history: own, watchedIndex }) => {
      const history = mergeHistory(
        [...unsentRows(profileId), ...(reset ? [] : own.filter((row) => !isDeletedSince(row)))],
        accountHistory,
        lastSyncAt && at,
        unconfirmed,
      );
      return {
        library: mergeLibrary(
          reset && isComplete ? [] : withBack(library),
          accountLibrary,
          lastSyncAt,
          isComplete ? at : null,
        ),
        history,
        watchedIndex: keepIfSame(watchedIndex, reconcileWatchedIndex(accountHistory, history)),
      };
    });
    storage.setItem(lastSyncKey(profileId), at);
    // Titles that are still to be sent can't be told from titles that were deleted elsewhere. Once they are sent, another
    // snapshot does it.
    if (isComplete || !lastSyncAt) storage.setItem(deltaReadyKey(profileId), '1');
    else storage.removeItem(deltaReadyKey(profileId));
  }

  function applyRevisions(profileId: string, { changes = [], hasMore }: Revisions, at: string, askedAt: number): void {
    const changed = reduceRevisions(changes);
    const { rows: libraryUpserts, withBack } = withoutRemovedTitles(profileId, changed.libraryUpserts);
    const delta = {
      ...changed,
      libraryUpserts,
      historyUpserts: withoutRemovedRows(profileId, changed.historyUpserts),
    };
    const lastSyncAt = storage.getItem(lastSyncKey(profileId));
    push.remember(delta.libraryUpserts);
    if (!isEmptyDelta(delta)) {
      lists.change(profileId, ({ library, history: own, watchedIndex }) => {
        const unconfirmed = queues.unconfirmedKeys(profileId, askedAt);
        const history = applyHistoryDelta([...unsentRows(profileId), ...own], delta, unconfirmed);
        return {
          library: applyLibraryDelta(withBack(library), delta, lastSyncAt),
          history,
          watchedIndex: keepIfSame(watchedIndex, applyIndexDelta(watchedIndex, delta, history)),
        };
      });
    }
    // The rest of a long list is as new to this device as its beginning.
    if (!hasMore && (timeOf(at) ?? 0) > (timeOf(lastSyncAt) ?? 0)) storage.setItem(lastSyncKey(profileId), at);
  }

  function takeSettings(data: SyncEvent['data']): Promise<void> | undefined {
    if (!data) return emitSettingsSync({ type: 'changed', values: {} });
    if (isRecord(data.values)) return emitSettingsSync({ type: 'changed', values: data.values });
    pullRevisions().catch((error) => console.warn('[Library] settings revisions pull failed:', failureWords(error)));
    return undefined;
  }

  /** What fails here has not been applied, and comes again. */
  function handle({ resource, profileId, data, at, askedAt = clock.now() }: SyncEvent): Promise<void> | undefined {
    const activeId = activeProfileId();
    const isActive = activeId !== null && profileId === activeId;
    const deletedId = data?.deleted && typeof data.id === 'string' ? data.id : undefined;
    const change = deletedId ? { type: 'deleted' as const, id: deletedId } : { type: 'changed' as const };
    switch (resource) {
      case 'snapshot': {
        if (!isActive) throw new Error('sync: profile changed during snapshot');
        const snapshot: SnapshotData = data ?? {};
        applySnapshot(activeId, snapshot, at, askedAt);
        const values = snapshot.settings?.values ?? null;
        return Promise.all([
          emitAddonSync({ type: 'changed' }),
          emitSettingsSync({ type: 'changed', values }),
          emitProfileSync({ type: 'changed' }),
        ]).then(() => {});
      }
      case 'revisions':
        if (!isActive) throw new Error('sync: profile changed during revisions');
        return void applyRevisions(activeId, data ?? {}, at, askedAt);
      case 'addons':
        return emitAddonSync(change);
      case 'profile':
        return emitProfileSync(change);
      case 'settings':
        // Another profile's settings are that profile's matter.
        return profileId == null || isActive ? takeSettings(data) : undefined;
      case 'cwDismissal': {
        const dismissal = isActive && parseDismissal(data);
        if (dismissal) {
          lists.change(activeId, ({ cwDismissals }) => ({ cwDismissals: upsertDismissal(cwDismissals, dismissal) }));
        }
        return undefined;
      }
      case 'library':
      case 'library:delete':
      case 'history':
      case 'collection':
      case 'collection:delete':
        return isActive ? void pull() : undefined;
      default:
        return undefined;
    }
  }

  return {
    handle,
    /** Whether the numbered changes are enough to stay up to date; else it takes a snapshot. */
    isDeltaReady: (profileId: string) => storage.getItem(deltaReadyKey(profileId)) === '1',
    forceSnapshot: (profileId: string) => storage.removeItem(deltaReadyKey(profileId)),
    /** Should the app end before the answer is called, a snapshot tells what came of it. */
    requireSnapshot(profileId: string): () => void {
      const wasReady = storage.getItem(deltaReadyKey(profileId));
      storage.removeItem(deltaReadyKey(profileId));
      return () => {
        // The profile may have left the device meanwhile.
        const isHere = storage.getItem(lastSyncKey(profileId)) !== null;
        if (wasReady && isHere) storage.setItem(deltaReadyKey(profileId), wasReady);
      };
    },
  };
}

export type LibrarySyncEvents = ReturnType<typeof createLibrarySyncEvents>;
