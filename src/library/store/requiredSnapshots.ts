import type { Clock } from '#/core/clock';
import type { KeyValueStorage } from '#/core/storage';
import type { LibraryQueues } from '../queues/libraryQueues';

const deltaReadyKey = (profileId: string) => `kinzo.sync.deltaReady.${profileId}`;

interface Need {
  since: number;
  /**
   * Delays the snapshot until the queued writes are sent, or until the refused ones are accepted. An earlier snapshot
   * would be useless, since it doesn't change records with queued edits.
   */
  after?: 'sending' | 'refusals';
}

/**
 * Tracks which profiles need a full snapshot. Each of the backend's changes is fetched only once, so only a snapshot
 * can make up for a skipped one.
 */
export function createRequiredSnapshots(
  { storage, clock, queues }: { storage: KeyValueStorage; clock: Clock; queues: LibraryQueues },
  onNeed: () => void,
) {
  /**
   * When each snapshot became necessary, and what it waits for. After a restart, a snapshot is needed if the profile's
   * `deltaReadyKey` isn't set in `storage`.
   */
  const needs = new Map<string, Need>();
  /** Profiles whose last snapshot request failed. */
  const missed = new Set<string>();
  const isDeltaReady = (profileId: string) => storage.getItem(deltaReadyKey(profileId)) === '1';
  const isStill = (after: Need['after'], profileId: string) =>
    (after === 'sending' && queues.isSending(profileId)) || (after === 'refusals' && queues.hasRefused(profileId));
  const isNeeded = (profileId: string) => !isDeltaReady(profileId) && !isStill(needs.get(profileId)?.after, profileId);

  function require(profileId: string, { isAfterSending = false } = {}): void {
    const after = isAfterSending && !isNeeded(profileId) ? 'sending' : undefined;
    needs.set(profileId, { since: clock.now(), after });
    storage.removeItem(deltaReadyKey(profileId));
    onNeed();
  }

  /** Requires a snapshot once the backend accepts the edits that it has refused, or at the app's next start. */
  function requireAfterRefusals(profileId: string): void {
    if (!isDeltaReady(profileId)) return;
    needs.set(profileId, { since: clock.now(), after: 'refusals' });
    storage.removeItem(deltaReadyKey(profileId));
  }

  /** Called after a snapshot that was requested at `askedAt`. If the need arose later, another snapshot follows. */
  function satisfy(profileId: string, askedAt: number): void {
    missed.delete(profileId);
    if ((needs.get(profileId)?.since ?? 0) < askedAt) storage.setItem(deltaReadyKey(profileId), '1');
  }

  return {
    isNeeded,
    /** Whether a snapshot is needed after the queued writes are sent. */
    isPending: (profileId: string) =>
      !isDeltaReady(profileId) && needs.get(profileId)?.after === 'sending' && queues.isSending(profileId),
    satisfy,
    /**
     * Whether the last snapshot request failed. Edits are then sent without waiting for a snapshot, since a large one
     * may fail for hours on a slow network.
     */
    isMissed: (profileId: string) => missed.has(profileId),
    noteMissed: (profileId: string) => void missed.add(profileId),
    require,
    requireAfterRefusals,
  };
}

export type RequiredSnapshots = ReturnType<typeof createRequiredSnapshots>;
