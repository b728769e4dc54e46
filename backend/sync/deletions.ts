import { type Clock, deletionTime } from '../clock';
import type { Store } from '../store/store';
import type { Writer } from './changes';

/**
 * When things were deleted, so that a write that was on its way meanwhile does not bring them back. A time in the future
 * counts in full only against the device that named it: its own earlier writes are dated by the same clock.
 */
export function createDeletions(store: Store, clock: Clock, table: string) {
  const times = store.table<number>(table);
  const ofDevice = (what: string, { deviceId }: Writer) => `${what} by ${deviceId}`;
  const raise = (profileId: string, key: string, at: number) =>
    times.set(profileId, key, Math.max(at, times.get(profileId, key) ?? 0));

  return {
    note(writer: Writer, profileId: string, what: string, at: number) {
      const forAll = deletionTime(clock, at);
      raise(profileId, what, forAll);
      if (at > forAll) raise(profileId, ofDevice(what, writer), at);
    },
    /** 0 for never. */
    timeOf: (writer: Writer, profileId: string, what: string) =>
      Math.max(times.get(profileId, what) ?? 0, times.get(profileId, ofDevice(what, writer)) ?? 0),
  };
}
