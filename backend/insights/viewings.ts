import type { Store } from '../store/store';

/** Seconds that were watched in one stretch, from a time in epoch milliseconds on. */
interface Checkpoint {
  startedAt: number;
  activeSeconds: number;
}

/** One sitting in front of one film or episode. */
export interface Viewing {
  /** As the catalogue knows the title: not always an IMDb id. */
  mediaId: string;
  mediaType: string;
  title: string;
  season: number | null;
  episode: number | null;
  platform: string;
  /** Kept one by one: which day and hour they count for depends on the time zone of whoever asks. */
  checkpoints: Checkpoint[];
}

export type Viewings = ReturnType<typeof createViewings>;

/** What each profile has watched and when, for its recap. */
export function createViewings(store: Store) {
  const viewings = store.table<Viewing>('viewings');

  return {
    list: (profileId: string): Viewing[] => [...viewings.of(profileId).values()],

    /** Answers the seconds of the whole viewing so far. A checkpoint that arrives twice counts once. */
    record(profileId: string, key: string, info: Omit<Viewing, 'checkpoints'>, checkpoint: Checkpoint): number {
      const earlier = viewings.get(profileId, key)?.checkpoints ?? [];
      const checkpoints = [...earlier.filter(({ startedAt }) => startedAt !== checkpoint.startedAt), checkpoint];
      viewings.set(profileId, key, { ...info, checkpoints });
      return checkpoints.reduce((sum, { activeSeconds }) => sum + activeSeconds, 0);
    },

    clear(profileId: string): void {
      for (const key of [...viewings.of(profileId).keys()]) viewings.delete(profileId, key);
    },
  };
}
