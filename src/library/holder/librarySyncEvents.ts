import { failureWords } from '#/core/requests/requestClient';
import type { AddonSyncEvent, ProfileSyncEvent, SettingsSyncEvent } from '#/core/syncBuses';
import { isRecord } from '#/core/values/records';
import { timeOf } from '#/core/values/times';
import { parseDismissal, upsertDismissal } from '../history/continueWatchingDismissals';
import { type HistoryItem, historyItemKey } from '../history/historyItem';
import { lacksLastWatched } from '../history/historyLimit';
import { isPushableHistoryItem } from '../history/historyProgressRules';
import { keepIfSame, reconcileWatchedIndex } from '../history/watchedIndexRules';
import type { LibraryItem } from '../items/libraryItem';
import { libraryRowTime } from '../items/libraryRowRules';
import { withoutPendingDeletes } from '../queues/pendingHistoryDeletes';
import { denyTitles, isSavedAnew, isUnchangedSince } from '../queues/pendingLibraryDeletes';
import {
  applyHistoryDelta,
  applyIndexDelta,
  applyLibraryDelta,
  isDeletedBy,
  isEmptyDelta,
  mergeHistory,
  mergeLibrary,
  type RevisionDelta,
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

/** The account may write null for the season and episode of a film; here they are absent. */
function withoutNullEpisode(row: HistoryItem): HistoryItem {
  if (row.season !== null && row.episode !== null) return row;
  const { season, episode, ...rest } = row;
  return { ...rest, ...(season != null && { season }), ...(episode != null && { episode }) };
}

interface SyncEventServices extends SyncEmitters {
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
export function createSyncEventHandler(dependencies: LibraryDependencies, services: SyncEventServices) {
  const { lists, queues, snapshots, storage, clock } = dependencies;
  const { activeProfileId, push, pull, pullRevisions, emitAddonSync, emitSettingsSync, emitProfileSync } = services;

  const withoutRemovedRows = (profileId: string, rows: readonly HistoryItem[]) =>
    withoutPendingDeletes(rows.map(withoutNullEpisode), queues.historyDeletes.read(profileId));

  /** Saves that the account has not heard of belong to the device's history, unless they were taken out since. */
  const unsentRows = (profileId: string): readonly HistoryItem[] =>
    withoutRemovedRows(
      profileId,
      Object.values(queues.history.read(profileId))
        .filter(isPushableHistoryItem)
        .map(({ updateSource: _, ...row }) => row),
    );

  /**
   * Titles that were taken out here stay out while the account does not know it, and so they do in an answer that is older
   * than the removal. One that someone saved anew since is back.
   */
  function withoutRemovedTitles(profileId: string, rows: readonly LibraryItem[], askedAt: number) {
    const deletes = new Map(queues.libraryDeletes.read(profileId).map((entry) => [entry.imdbId, entry]));
    // One that the account keeps only for its other marks is out already.
    const removed = rows.filter(({ imdbId, isInLibrary }) => isInLibrary !== false && deletes.has(imdbId));
    const back = removed.filter((row) => isSavedAnew(row, deletes.get(row.imdbId)!));
    const denied = new Set(removed.filter((row) => !back.includes(row)).map(({ imdbId }) => imdbId));
    for (const { imdbId } of back) cancelRemoval(dependencies, profileId, imdbId);
    queues.libraryDeletes.change(profileId, (entries) => denyTitles(entries, denied));
    return rows.filter((row) => {
      const removal = queues.removalAnsweredSince(profileId, row.imdbId, askedAt);
      return !denied.has(row.imdbId) && !(removal && isUnchangedSince(row, removal));
    });
  }

  function applySnapshot(profileId: string, data: SnapshotData & { reset?: boolean }, at: string, askedAt: number) {
    const { reset = false } = data;
    const accountLibrary = withoutRemovedTitles(profileId, data.library ?? [], askedAt);
    const accountHistory = withoutRemovedRows(profileId, data.history ?? []);
    const lastSyncAt = storage.getItem(lastSyncKey(profileId));
    const isComplete = queues.wasLibraryCleanAt(profileId, askedAt);
    if (reset) push.forgetAll();
    push.remember(accountLibrary);
    const unconfirmed = queues.unconfirmedKeys(profileId, askedAt);
    const isAnySetAside = accountHistory.length < (data.history ?? []).length;
    const accountKeys = new Set(accountHistory.map(historyItemKey));
    // The merge goes by the row's time, and would keep one that a clock ahead of the account's has dated.
    const isDeletedSince = (row: HistoryItem) =>
      lastSyncAt !== null &&
      (row.updatedAt !== undefined || isPushableHistoryItem(row)) &&
      !accountKeys.has(historyItemKey(row)) &&
      !unconfirmed.has(historyItemKey(row));
    const before = lists.of(profileId);
    lists.change(profileId, ({ library, history: own, watchedIndex }) => {
      const history = mergeHistory(
        [...unsentRows(profileId), ...(reset ? [] : own.filter((row) => !isDeletedSince(row)))],
        accountHistory,
        lastSyncAt && at,
        unconfirmed,
      );
      return {
        library: mergeLibrary(
          reset && isComplete ? [] : library,
          accountLibrary,
          isComplete && lastSyncAt !== null,
          (row) => push.wasKnownAt(row, askedAt),
        ),
        history,
        watchedIndex: keepIfSame(watchedIndex, reconcileWatchedIndex(accountHistory, history)),
      };
    });
    storage.setItem(lastSyncKey(profileId), at);
    // A first snapshot deletes nothing, and neither does one while something is on its way. Another one decides.
    const isFinal = lastSyncAt
      ? isComplete && !isAnySetAside && [...unconfirmed].every((key) => accountKeys.has(key))
      : before.library.length + before.history.length === 0;
    snapshots.satisfy(profileId, askedAt);
    if (!isFinal) snapshots.require(profileId, { isAfterSending: true });
  }

  /** By a row of the device that has been sent already: the account may have taken it before or after the change. */
  function isAnyOverruled(profileId: string, { historyUpserts, libraryUpserts }: RevisionDelta): boolean {
    const { history, library } = lists.of(profileId);
    const queued = queues.history.read(profileId);
    const isOtherSave = (row: HistoryItem) => {
      const key = historyItemKey(row);
      return !queued[key] && history.some((own) => historyItemKey(own) === key && own.watchedAt !== row.watchedAt);
    };
    const isOtherEdit = (row: LibraryItem) =>
      library.some((own) => own.imdbId === row.imdbId && libraryRowTime(own) !== libraryRowTime(row));
    return historyUpserts.some(isOtherSave) || (!queues.isLibraryDirty(profileId) && libraryUpserts.some(isOtherEdit));
  }

  function applyRevisions(profileId: string, { changes = [], hasMore }: Revisions, at: string, askedAt: number): void {
    const changed = reduceRevisions(changes);
    const delta = {
      ...changed,
      libraryUpserts: withoutRemovedTitles(profileId, changed.libraryUpserts, askedAt),
      historyUpserts: withoutRemovedRows(profileId, changed.historyUpserts),
    };
    const lastSyncAt = storage.getItem(lastSyncKey(profileId));
    push.remember(delta.libraryUpserts);
    const unsent = unsentRows(profileId);
    if (!isEmptyDelta(delta)) {
      lists.change(profileId, ({ library, history: own, watchedIndex }) => {
        const unconfirmed = queues.unconfirmedKeys(profileId, askedAt);
        const queued = new Set(Object.keys(queues.history.read(profileId)));
        const history = applyHistoryDelta([...unsent, ...own], delta, queued, unconfirmed);
        return {
          library: applyLibraryDelta(library, delta, (row) => push.wasKnownAt(row, askedAt)),
          history,
          watchedIndex: keepIfSame(watchedIndex, applyIndexDelta(watchedIndex, delta, history)),
        };
      });
    }
    // Such rows stay as they are here for now, though the account may have heard of them already and only the answer is late.
    const isAnySetAside =
      delta.historyUpserts.length < changed.historyUpserts.length ||
      delta.libraryUpserts.length < changed.libraryUpserts.length ||
      unsent.some((row) => isDeletedBy(delta, row)) ||
      isAnyOverruled(profileId, delta);
    if (isAnySetAside) snapshots.require(profileId, { isAfterSending: true });
    if (delta.historyDeletes.size > 0) {
      const { history, watchedIndex } = lists.of(profileId);
      if (lacksLastWatched(history, watchedIndex)) snapshots.require(profileId);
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

  return handle;
}
