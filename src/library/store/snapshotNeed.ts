import type { Clock } from '#/core/clock';
import type { KeyValueStorage } from '#/core/storage';
import type { LibraryQueues } from '../queues/libraryQueues';

const deltaReadyKey = (profileId: string) => `kinzo.sync.deltaReady.${profileId}`;

interface Need {
  since: number;
  /**
   * What the snapshot waits for. A record keeps what was done to it here until the account has taken that, so a
   * snapshot from before would change nothing.
   */
  after?: 'sending' | 'refusals' | undefined;
}

/**
 * Whether the numbered changes are enough to keep a profile up to date. Each of them comes only once: when the lists here
 * may have parted from the account's, a snapshot is needed.
 */
export function createSnapshotNeed(
  { storage, clock, queues }: { storage: KeyValueStorage; clock: Clock; queues: LibraryQueues },
  onNeed: () => void,
) {
  /** Of this run of the app. One from an earlier run is only known as a profile that is not ready. */
  const needs = new Map<string, Need>();
  /** Of these profiles one was asked for in vain, and none has come since. */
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

  /**
   * For records whose changes the account refuses: the snapshot follows once it takes them, or at the app's next start.
   */
  function requireAfterRefusals(profileId: string): void {
    if (!isDeltaReady(profileId)) return;
    needs.set(profileId, { since: clock.now(), after: 'refusals' });
    storage.removeItem(deltaReadyKey(profileId));
  }

  /** Unless another one became necessary after `askedAt`. */
  function satisfy(profileId: string, askedAt: number): void {
    missed.delete(profileId);
    if ((needs.get(profileId)?.since ?? 0) < askedAt) storage.setItem(deltaReadyKey(profileId), '1');
  }

  return {
    isNeeded,
    /** Not needed yet, as something waits to be sent. */
    isPending: (profileId: string) =>
      !isDeltaReady(profileId) && needs.get(profileId)?.after === 'sending' && queues.isSending(profileId),
    satisfy,
    /** On a slow line a large one may fail to come for hours. What was done here need not wait for that. */
    isMissed: (profileId: string) => missed.has(profileId),
    noteMissed: (profileId: string) => void missed.add(profileId),
    require,
    requireAfterRefusals,
  };
}

export type SnapshotNeed = ReturnType<typeof createSnapshotNeed>;
