/** The backend's time in epoch milliseconds. Tests can change it. */
export interface Clock {
  now(): number;
}

export const systemClock: Clock = { now: () => Date.now() };

export const isoTime = (at: number): string => new Date(at).toISOString();

/**
 * Latest accepted time. Leaves a year until the format of `isoTime` changes, since the backend may date some records
 * slightly later.
 */
const LATEST = Date.parse('9999-01-01');

/** Epoch milliseconds of an ISO time, or undefined if it is invalid. */
export function parseTime(value: unknown): number | undefined {
  const at = typeof value === 'string' ? Date.parse(value) : Number.NaN;
  return at <= LATEST ? at : undefined;
}

/** How far the clocks of devices are commonly off. */
const USUAL_ERROR_MS = 60_000;

/**
 * When a device made a change, according to the device. Future times are accepted: a device's clock may be ahead, and
 * other devices date their changes of the same title even later.
 */
export const clientTime = (clock: Clock, value: unknown): number => parseTime(value) ?? clock.now();

/**
 * A deletion rejects saves that are dated before it. Its date is at most a minute after the backend's time, so that a
 * device whose clock is a day ahead can't block the saves of other devices for a day.
 */
export const deletionTime = (clock: Clock, madeAt: number): number => Math.min(madeAt, clock.now() + USUAL_ERROR_MS);
