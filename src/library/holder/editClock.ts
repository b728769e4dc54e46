import type { Clock } from '#/core/clock';
import { isoTime } from '#/core/values/times';

/**
 * Says when an edit of a title counts as made: now, but after the records that it changes. Those may come from a device
 * whose clock is ahead of this one's, and the account would drop an edit that seems older than what it replaces.
 */
export function createEditClock(clock: Clock) {
  /** Edits that were dated ahead, by title. One that removed its records leaves nothing else to go by. */
  const datedAhead = new Map<string, number>();

  return function editTime(imdbId: string, changedTimes: readonly (number | undefined)[], now = clock.now()): string {
    const latest = Math.max(datedAhead.get(imdbId) ?? 0, ...changedTimes.map((at) => at ?? 0));
    if (latest <= now) return isoTime(now);
    datedAhead.set(imdbId, latest + 1);
    return isoTime(latest + 1);
  };
}

export type EditClock = ReturnType<typeof createEditClock>;
