import { type Clock, isoTime } from '../clock';
import type { Caller } from '../http/signedIn';
import type { Store } from '../store/store';
import type { LiveSockets } from './liveSockets';

type Resource = 'library' | 'history' | 'addon' | 'profile' | 'settings';

/** The last change of one record. What the record holds stands with the record. */
export interface Revision {
  revision: number;
  /** Null for what belongs to the whole account. */
  profileId: string | null;
  resource: Resource;
  resourceId: string;
  deleted: boolean;
  changedAt: number;
  /** Of the device that changed it. */
  deviceId: string | null;
}

export type Writer = Pick<Caller, 'accountId' | 'deviceId'>;

interface SyncEvent {
  resource: string;
  profileId: string | null;
  data: unknown;
}

export type Changes = ReturnType<typeof createChanges>;

/**
 * Numbers each account's changes, so that a device can ask for all since the last number it knows, and tells the account's
 * other devices at once. Only the last change of a record is kept: whoever asks later needs no more, and deletions are
 * remembered for good.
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
   * Taken from the clock, and not just the next number: once the backend was put back to yesterday's copy of its data,
   * it would give today's numbers a second time, and devices that had heard those would miss what they stand for now.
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
      { accountId, deviceId }: Writer,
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
     * Numbers the record's last change anew, so that devices hear of it again. A phone without a network deletes a film
     * that a tablet then goes on with. The account keeps the film, and the phone has to get it back.
     */
    repeat({ accountId }: Writer, profileId: string | null, resource: Resource, resourceId: string) {
      const key = keyOf(profileId, resource, resourceId);
      const last = revisions.get(accountId, key);
      if (!last) return;
      revisions.set(accountId, key, { ...last, revision: next(accountId) });
    },

    /**
     * When the account heard of the record's last change: it was not made later than that, whatever its date says. What
     * a tablet sent at nine was done by nine, though its clock is an hour ahead and says ten. There is no limit to what
     * the writer itself did last: the dates of all that it does come from one clock.
     */
    receivedAt(
      { accountId, deviceId }: Writer,
      profileId: string | null,
      resource: Resource,
      resourceId: string,
    ): number {
      const revision = revisions.get(accountId, keyOf(profileId, resource, resourceId));
      return revision && revision.deviceId !== deviceId ? revision.changedAt : Number.POSITIVE_INFINITY;
    },

    /** When the record last changed, by the account's own clock; 0 for never. */
    changedAt: (accountId: string, profileId: string | null, resource: Resource, resourceId: string): number =>
      revisions.get(accountId, keyOf(profileId, resource, resourceId))?.changedAt ?? 0,

    /** All of the account's records of this kind that were ever deleted. */
    deletedIds: (accountId: string, resource: Resource): string[] =>
      [...revisions.of(accountId).values()].flatMap((last) =>
        last.resource === resource && last.deleted ? [last.resourceId] : [],
      ),

    /** What one profile has to know, oldest first: its own changes and those of the whole account. */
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

    tell({ accountId, deviceId }: Writer, event: SyncEvent) {
      const message = { ...event, at: isoTime(clock.now()), senderDeviceId: deviceId };
      sockets.send(accountId, 'sync:event', message, { except: deviceId });
    },
  };
}
