import { type Clock, isoTime, timeOf } from '../clock';
import type { Store } from '../store/store';
import type { Changes, Writer } from './changes';

export type Dismissals = ReturnType<typeof createDismissals>;

/** Titles that someone took off "continue watching". They stay away until something of them is watched again. */
export function createDismissals(store: Store, clock: Clock, changes: Changes) {
  const dismissals = store.table<string>('dismissals');

  return {
    list: (profileId: string) =>
      [...dismissals.of(profileId)].map(([imdbId, dismissedAt]) => ({ imdbId, dismissedAt })),

    dismiss(writer: Writer, profileId: string, imdbId: string, at = clock.now()) {
      if ((timeOf(dismissals.get(profileId, imdbId)) ?? 0) >= at) return;
      const dismissedAt = isoTime(at);
      dismissals.set(profileId, imdbId, dismissedAt);
      changes.tell(writer, { resource: 'cwDismissal', profileId, data: { imdbId, dismissedAt } });
    },
  };
}
