/** The time as the backend tells it, in epoch milliseconds. Tests move it. */
export interface Clock {
  now(): number;
}

export const systemClock: Clock = { now: () => Date.now() };

export const isoTime = (at: number): string => new Date(at).toISOString();

/** Epoch milliseconds of an ISO time; nothing for anything that is none. */
export function timeOf(value: unknown): number | undefined {
  const at = typeof value === 'string' ? Date.parse(value) : Number.NaN;
  return Number.isFinite(at) ? at : undefined;
}

/** Clocks are off by that much now and then. */
const USUAL_ERROR_MS = 60_000;
/** As far as a clock is off that was set in the wrong time zone. */
const LARGEST_ERROR_MS = 24 * 3_600_000;

/**
 * When a device made a change, by its own word. A clock that is ahead is believed, since the device dated its other changes
 * by the same one: else it could not take back what it did a moment ago.
 */
export function clientTime(clock: Clock, value: unknown): number {
  const now = clock.now();
  return Math.min(timeOf(value) ?? now, now + LARGEST_ERROR_MS);
}

/** Until when a deletion keeps away what arrives after it. One in the future would refuse all that other devices do. */
export const deletionTime = (clock: Clock, madeAt: number): number => Math.min(madeAt, clock.now() + USUAL_ERROR_MS);
