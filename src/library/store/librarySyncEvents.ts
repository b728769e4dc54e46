import { errorSummary } from '#/core/requests/requestClient';
import type { AddonSyncEvent, ProfileSyncEvent, SettingsSyncEvent } from '#/core/syncBuses';
import { isRecord } from '#/core/values/records';
import { parseTime } from '#/core/values/times';
import { parseDismissal, upsertDismissal } from '../history/continueWatchingDismissals';
import { historyItemKey } from '../history/historyItem';
import { isOnlyMark } from '../queues/groupMarks';
import { applyServerChanges, changesOfRevisions, changesOfSnapshot, type ServerChanges } from '../sync/serverChanges';
import type { SnapshotData, SyncEvent, SyncRevision } from '../sync/syncRecords';
import type { LibraryDependencies } from './libraryDependencies';

/** Passes changes of add-ons, settings and profiles on to the stores that hold them. */
export interface SyncEmitters {
  emitAddonSync(event: AddonSyncEvent): Promise<void>;
  emitSettingsSync(event: SettingsSyncEvent): Promise<void>;
  emitProfileSync(event: ProfileSyncEvent): Promise<void>;
}

interface SyncEventServices extends SyncEmitters {
  activeProfileId(): string | null;
  pull(): void;
  /** Must not be awaited in an event handler: it resolves only after the handlers are done. */
  pullRevisions(): Promise<void>;
}

/** Applies the sync engine's events to the library, and passes others on to their stores. */
export function createSyncEventHandler(dependencies: LibraryDependencies, services: SyncEventServices) {
  const { lists, queues, snapshots, monotonicClock } = dependencies;
  const { activeProfileId, pull, pullRevisions, emitAddonSync, emitSettingsSync, emitProfileSync } = services;

  /**
   * Applies the backend's changes, except for records with edits that the backend didn't know. Once the queued edits
   * are sent, a snapshot fetches the skipped changes.
   */
  function apply(profileId: string, changes: ServerChanges, askedAt: number): void {
    // Drops queued marks of episodes that were played on another device since. Backends that date marks by their
    // arrival would replace that progress with the mark.
    queues.dropSaves(profileId, (entry) => {
      const received = isOnlyMark(entry) && changes.rows.get(historyItemKey(entry));
      return !!received && (parseTime(received.watchedAt) ?? 0) > (parseTime(entry.watchedAt) ?? 0);
    });
    const taken = applyServerChanges(lists.of(profileId), changes, queues.known(profileId, askedAt));
    lists.change(profileId, () => taken.lists);
    if (taken.hasSkippedEdited) snapshots.require(profileId, { isAfterSending: true });
    else if (taken.hasSkippedRefused) snapshots.requireAfterRefusals(profileId);
  }

  function takeSettings(data: SyncEvent['data'], askedAt: number): Promise<void> | undefined {
    if (!data) return emitSettingsSync({ type: 'changed', values: {}, askedAt });
    if (isRecord(data.values)) return emitSettingsSync({ type: 'changed', values: data.values, askedAt });
    pullRevisions().catch((error) => console.warn('[Library] settings revisions pull failed:', errorSummary(error)));
    return undefined;
  }

  /** Throws or rejects if the event was not applied. The engine then fetches it again. */
  function handle({ resource, profileId, data, askedAt = monotonicClock.now() }: SyncEvent): Promise<void> | undefined {
    const activeId = activeProfileId();
    const isActive = activeId !== null && profileId === activeId;
    const deletedId = data?.deleted && typeof data.id === 'string' ? data.id : undefined;
    const change = deletedId ? { type: 'deleted' as const, id: deletedId } : { type: 'changed' as const };
    switch (resource) {
      case 'snapshot': {
        if (!isActive) throw new Error('sync: profile changed during snapshot');
        const snapshot: SnapshotData = data ?? {};
        snapshots.satisfy(activeId, askedAt);
        apply(activeId, changesOfSnapshot(lists.of(activeId), snapshot), askedAt);
        const values = snapshot.settings?.values ?? null;
        return Promise.all([
          emitAddonSync({ type: 'changed' }),
          emitSettingsSync({ type: 'changed', values, askedAt }),
          emitProfileSync({ type: 'changed' }),
        ]).then(() => {});
      }
      case 'revisions':
        if (!isActive) throw new Error('sync: profile changed during revisions');
        return void apply(activeId, changesOfRevisions((data?.changes ?? []) as SyncRevision[]), askedAt);
      case 'addons':
        return emitAddonSync(change);
      case 'profile':
        return emitProfileSync(change);
      case 'settings':
        return profileId == null || isActive ? takeSettings(data, askedAt) : undefined;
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
