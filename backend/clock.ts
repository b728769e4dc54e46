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

/**
 * When a device made a change, by its own word. A little ahead is taken as it is, since the device dated its other changes
 * by the same clock. One that is far ahead is not believed: a deletion in the future would take what comes until then.
 */
export function clientTime(clock: Clock, value: unknown): number {
  const now = clock.now();
  return Math.min(timeOf(value) ?? now, now + USUAL_ERROR_MS);
}
