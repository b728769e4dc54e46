/** The backend's time in epoch milliseconds. Tests can change it. */
export interface Clock {
  now(): number;
}

export const systemClock: Clock = { now: () => Date.now() };

export const isoTime = (at: number): string => new Date(at).toISOString();

/**
 * Latest accepted time. Leaves room for the backend to date a record slightly later, since `isoTime` has another format
 * from the year 10000 on.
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
 * When a device made a change, according to the device. Future times are accepted: a device dates a deletion later
 * than the save that it deletes, and the save's date may come from a clock that is ahead.
 */
export const clientTime = (clock: Clock, value: unknown): number => parseTime(value) ?? clock.now();

/**
 * A deletion rejects saves that are dated before it. Its date is limited to the backend's time, so that a device whose
 * clock is a day ahead can't block the saves of other devices for a day.
 */
export const deletionTime = (clock: Clock, madeAt: number): number => Math.min(madeAt, clock.now() + USUAL_ERROR_MS);
