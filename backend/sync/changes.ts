import { type Clock, isoTime } from '../clock';
import type { Caller } from '../http/signedIn';
import type { Store } from '../store/store';
import type { LiveSockets } from './liveSockets';

type Resource = 'library' | 'history' | 'addon' | 'profile' | 'settings';

/** A record's last change, without the record itself. */
export interface Revision {
  revision: number;
  /** Null if the record belongs to the whole account. */
  profileId: string | null;
  resource: Resource;
  resourceId: string;
  deleted: boolean;
  changedAt: number;
  deviceId: string | null;
}

export type ChangeOrigin = Pick<Caller, 'accountId' | 'deviceId'>;

interface SyncEvent {
  resource: string;
  profileId: string | null;
  /** Null if devices fetch the changed records. One copy for each socket could fill the backend's memory. */
  data: unknown;
}

export type Changes = ReturnType<typeof createChanges>;

/**
 * Numbers each account's changes, so that a device can request all changes since the last revision it knows, and
 * notifies the account's other devices. Only the last change of each record is stored. Deletions are kept forever.
 */
export function createChanges(store: Store, clock: Clock, sockets: LiveSockets) {
  const revisions = store.table<Revision>('revisions');
  const latest = new Map<string, number>();

  function highest(accountId: string): number {
    const counted = latest.get(accountId);
    if (counted !== undefined) return counted;
    let highest = 0;
    for (const { revision } of revisions.of(accountId).values()) highest = Math.max(highest, revision);
    latest.set(accountId, highest);
    return highest;
  }

  /**
   * Revisions are based on the clock. After a backup is restored, a plain counter would repeat revisions that devices
   * have seen already, and they would miss the new changes.
   */
  function next(accountId: string): number {
    const revision = Math.max(highest(accountId) + 1, clock.now());
    latest.set(accountId, revision);
    return revision;
  }

  const keyOf = (profileId: string | null, resource: Resource, resourceId: string) =>
    `${profileId ?? ''}|${resource}|${resourceId}`;

  return {
    highest,

    record(
      { accountId, deviceId }: ChangeOrigin,
      change: Pick<Revision, 'profileId' | 'resource' | 'resourceId'> & { deleted?: boolean; changedAt?: number },
    ) {
      const { profileId, resource, resourceId, deleted = false, changedAt = clock.now() } = change;
      revisions.set(accountId, keyOf(profileId, resource, resourceId), {
        revision: next(accountId),
        profileId,
        resource,
        resourceId,
        deleted,
        changedAt,
        deviceId,
      });
    },

    /**
     * Gives the record's last change a new revision, so that devices fetch the record again. This restores a record on
     * a device that changed or deleted it offline, when a later change from another device wins.
     */
    repeat({ accountId }: ChangeOrigin, profileId: string | null, resource: Resource, resourceId: string) {
      const key = keyOf(profileId, resource, resourceId);
      const last = revisions.get(accountId, key);
      if (!last) return;
      revisions.set(accountId, key, { ...last, revision: next(accountId) });
    },

    /**
     * When the record's last change arrived. The change was made before that, even if its date is later because a
     * device's clock is ahead. Infinity if the calling device made it, since dates from one clock can be compared as
     * they are.
     */
    receivedAt(
      { accountId, deviceId }: ChangeOrigin,
      profileId: string | null,
      resource: Resource,
      resourceId: string,
    ): number {
      const revision = revisions.get(accountId, keyOf(profileId, resource, resourceId));
      return revision && revision.deviceId !== deviceId ? revision.changedAt : Number.POSITIVE_INFINITY;
    },

    /** When the record last changed; 0 if never. */
    changedAt: (accountId: string, profileId: string | null, resource: Resource, resourceId: string): number =>
      revisions.get(accountId, keyOf(profileId, resource, resourceId))?.changedAt ?? 0,

    deletedIds: (accountId: string, resource: Resource): string[] =>
      [...revisions.of(accountId).values()].flatMap((last) =>
        last.resource === resource && last.deleted ? [last.resourceId] : [],
      ),

    /** Changes of the profile and of the whole account, oldest first. */
    since(accountId: string, profileId: string, afterRevision: number): Revision[] {
      return [...revisions.of(accountId).values()]
        .filter(({ revision, profileId: of }) => revision > afterRevision && (of === null || of === profileId))
        .sort((a, b) => a.revision - b.revision);
    },

    forgetProfile(accountId: string, profileId: string) {
      for (const [key, revision] of [...revisions.of(accountId)]) {
        if (revision.profileId === profileId) revisions.delete(accountId, key);
      }
    },

    emit({ accountId, deviceId }: ChangeOrigin, event: SyncEvent) {
      const message = { ...event, at: isoTime(clock.now()), senderDeviceId: deviceId };
      sockets.send(accountId, 'sync:event', message, { except: deviceId });
    },
  };
}
