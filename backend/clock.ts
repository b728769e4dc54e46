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

/** When a device made a change, by its own word; a clock that runs ahead is not believed. */
export function clientTime(clock: Clock, value: unknown): number {
  const now = clock.now();
  return Math.min(timeOf(value) ?? now, now);
}
