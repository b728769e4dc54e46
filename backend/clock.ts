/** The time as the backend tells it, in epoch milliseconds. Tests move it. */
export interface Clock {
  now(): number;
}

export const systemClock: Clock = { now: () => Date.now() };

export const isoTime = (at: number): string => new Date(at).toISOString();

/** Times right behind it can still be told. */
const LATEST = Date.parse('9999-01-01');

/** Epoch milliseconds of an ISO time; nothing for anything that is none. */
export function timeOf(value: unknown): number | undefined {
  const at = typeof value === 'string' ? Date.parse(value) : Number.NaN;
  return at <= LATEST ? at : undefined;
}

/** Clocks are off by that much now and then. */
const USUAL_ERROR_MS = 60_000;

/**
 * When a device made a change, by its own word, however far its clock is ahead. A tablet that is an hour ahead saves a
 * film at nine, dated ten o'clock. The phone that deletes it at five past nine dates that after ten too, or the save
 * would seem to be the later of the two.
 */
export const clientTime = (clock: Clock, value: unknown): number => timeOf(value) ?? clock.now();

/**
 * A deletion refuses what was done before this time. One that a device with a wrong clock has dated tomorrow must not
 * refuse all that other devices do until then.
 */
export const deletionTime = (clock: Clock, madeAt: number): number => Math.min(madeAt, clock.now() + USUAL_ERROR_MS);
