import type { Clock } from '#/core/clock';
import type { KeyValueStorage } from '#/core/storage';

const deltaReadyKey = (profileId: string) => `kinzo.sync.deltaReady.${profileId}`;

/**
 * Whether the numbered changes are enough to keep a profile up to date. Each of them comes only once: when the lists here
 * may have parted from the account's, it takes a snapshot.
 */
export function createSnapshotNeed(storage: KeyValueStorage, clock: Clock, pullSoon: () => void) {
  const requiredAt = new Map<string, number>();
  const isDeltaReady = (profileId: string) => storage.getItem(deltaReadyKey(profileId)) === '1';

  /** Unless another one became necessary after `askedAt`. */
  function satisfy(profileId: string, askedAt: number): void {
    if ((requiredAt.get(profileId) ?? 0) < askedAt) storage.setItem(deltaReadyKey(profileId), '1');
  }

  return {
    isDeltaReady,
    satisfy,
    require(profileId: string): void {
      requiredAt.set(profileId, clock.now());
      storage.removeItem(deltaReadyKey(profileId));
      pullSoon();
    },
    /** For a write that no queue keeps: should the app end before the answer is called, a snapshot tells what came of it. */
    requireForNow(profileId: string): () => void {
      const [wasReady, since] = [isDeltaReady(profileId), clock.now()];
      storage.removeItem(deltaReadyKey(profileId));
      return () => {
        if (wasReady) satisfy(profileId, since);
      };
    },
  };
}

export type SnapshotNeed = ReturnType<typeof createSnapshotNeed>;
