import { type Clock, isoTime, parseTime } from '../clock';
import type { Store } from '../store/store';
import type { ChangeOrigin, Changes } from './changes';

export type Dismissals = ReturnType<typeof createDismissals>;

/** Titles removed from "continue watching", until they are watched again. */
export function createDismissals(store: Store, clock: Clock, changes: Changes) {
  const dismissals = store.table<string>('dismissals');
  /** Titles dismissed by their removal from the library, until they are saved again. */
  const removals = store.table<string>('dismissalsByRemoval');

  return {
    list: (profileId: string) => [
      ...[...dismissals.of(profileId)].map(([imdbId, dismissedAt]) => ({ imdbId, dismissedAt })),
      ...[...removals.of(profileId)].map(([imdbId, dismissedAt]) => ({ imdbId, dismissedAt, isRemoval: true })),
    ],

    dismiss(origin: ChangeOrigin, profileId: string, imdbId: string, at = clock.now(), isRemoval = false) {
      const table = isRemoval ? removals : dismissals;
      if ((parseTime(table.get(profileId, imdbId)) ?? 0) >= at) return;
      const dismissedAt = isoTime(at);
      table.set(profileId, imdbId, dismissedAt);
      const data = { imdbId, dismissedAt, isRemoval: isRemoval || undefined };
      changes.emit(origin, { resource: 'cwDismissal', profileId, data });
    },
  };
}
