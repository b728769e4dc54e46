import type { Store } from '../store/store';

/** Seconds watched without a break. `startedAt` is in epoch milliseconds. */
interface Checkpoint {
  startedAt: number;
  activeSeconds: number;
}

/** A viewing session of a film or episode. */
export interface Viewing {
  /** The catalogue's ID of the title, which isn't always an IMDb ID. */
  mediaId: string;
  mediaType: string;
  title: string;
  season: number | null;
  episode: number | null;
  platform: string;
  /** Stored one by one, since the report groups them by day and hour in the viewer's time zone. */
  checkpoints: Checkpoint[];
}

export type Viewings = ReturnType<typeof createViewings>;

/** Each profile's viewing sessions, for its recap. */
export function createViewings(store: Store) {
  const viewings = store.table<Viewing>('viewings');

  return {
    list: (profileId: string): Viewing[] => [...viewings.of(profileId).values()],

    /** Returns the total seconds of the viewing so far. A checkpoint that arrives twice counts once. */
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
