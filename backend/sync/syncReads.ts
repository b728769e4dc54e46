import { type Clock, isoTime, parseTime } from '../clock';
import { type Profiles, publicProfile } from '../profiles/profiles';
import type { Addons } from './addons';
import type { ChangeOrigin, Changes, Revision } from './changes';
import type { History } from './history';
import type { Library } from './library';
import type { Settings } from './settings';

export interface SyncReadServices {
  clock: Clock;
  changes: Changes;
  profiles: Profiles;
  settings: Settings;
  addons: Addons;
  library: Library;
  history: History;
}

/** Brings devices up to date, with a full snapshot of a profile or the changes since the last request. */
export function createSyncReads(services: SyncReadServices) {
  const { clock, changes, profiles, settings, addons, library, history } = services;

  function recordOf(accountId: string, { profileId, resource, resourceId, deleted }: Revision): unknown {
    if (deleted) return null;
    if (resource === 'addon') return addons.get(accountId, resourceId);
    if (resource === 'profile') return publicProfile(profiles.get(accountId, resourceId));
    if (resource === 'settings') return { values: settings.get(profileId ?? '') };
    return resource === 'library' ? library.get(profileId ?? '', resourceId) : history.get(profileId ?? '', resourceId);
  }

  return {
    snapshot({ accountId }: ChangeOrigin, profileId: string) {
      return {
        success: true,
        data: {
          library: library.list(profileId),
          history: history.list(profileId),
          settings: { values: settings.get(profileId) },
        },
        serverTime: isoTime(clock.now()),
        highWaterRevision: changes.highest(accountId),
      };
    },

    revisions({ accountId }: ChangeOrigin, profileId: string, after: number | undefined, limit = 100) {
      // The device has a revision that this account never reached, for example after a backup was restored.
      if (after === undefined || after > changes.highest(accountId)) {
        return { success: true, code: 'full_snapshot_required', data: [], nextRevision: 0, hasMore: false };
      }
      const waiting = changes.since(accountId, profileId, after);
      const page = waiting.slice(0, Math.min(limit || 100, 500));
      return {
        success: true,
        data: page.map((revision) => ({
          revision: revision.revision,
          resource: revision.resource,
          resourceId: revision.resourceId,
          operation: revision.deleted ? 'delete' : 'upsert',
          data: recordOf(accountId, revision),
          changedAt: isoTime(revision.changedAt),
        })),
        nextRevision: page.at(-1)?.revision ?? after,
        hasMore: waiting.length > page.length,
      };
    },

    changes({ accountId }: ChangeOrigin, profileId: string, since: unknown) {
      const after = parseTime(since) ?? 0;
      const changed = changes.since(accountId, profileId, 0).filter(({ changedAt }) => changedAt > after);
      const records = (resource: string) =>
        changed
          .filter((revision) => revision.resource === resource && !revision.deleted)
          .map((revision) => recordOf(accountId, revision));
      return {
        success: true,
        data: {
          library: records('library'),
          history: records('history'),
          collections: [],
          // Devices that use this route also request a snapshot, which has the settings.
          settings: null,
          deletions: changed
            .filter(({ deleted }) => deleted)
            .map(({ resource, resourceId }) => ({ resource, resourceId })),
        },
        serverTime: isoTime(clock.now()),
      };
    },
  };
}
