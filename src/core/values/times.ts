/** Epoch milliseconds of a time in text form, or undefined if it is invalid. */
export function parseTime(value: unknown): number | undefined {
  const at = typeof value === 'string' ? Date.parse(value) : Number.NaN;
  return Number.isFinite(at) ? at : undefined;
}

export const twoDigits = (number: number): string => String(number).padStart(2, '0');

/** A duration or a playback position: "1:02:05", or "59:05" below one hour. */
export function formatPlayerTime(seconds: number): string {
  const whole = Number.isFinite(seconds) && seconds > 0 ? Math.floor(seconds) : 0;
  const hours = Math.floor(whole / 3600);
  const minutes = Math.floor((whole % 3600) / 60);
  return `${hours > 0 ? `${hours}:${twoDigits(minutes)}` : minutes}:${twoDigits(whole % 60)}`;
}

export const isoTime = (at: number): string => new Date(at).toISOString();

/** Rows with the same time keep their order. Rows without a valid time come last. */
export function newestFirst<Row>(rows: readonly Row[], timeText: (row: Row) => unknown): Row[] {
  return rows
    .map((row) => ({ row, at: parseTime(timeText(row)) ?? 0 }))
    .sort((a, b) => b.at - a.at)
    .map(({ row }) => row);
}

/** The local calendar day as YYYY-MM-DD. These texts sort by date. */
export function localDayKey(date: Date): string {
  return `${date.getFullYear()}-${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())}`;
}

/**
 * The user's local day of a release, and its time if it has one. Add-ons write a date without a time as midnight UTC.
 * Such a release stays on that date in every time zone.
 */
export function parseReleaseDate(released: unknown): { day: string; timeMs: number | null } | null {
  const text = typeof released === 'string' ? released.trim() : '';
  const [, day] = /^(\d{4}-\d\d-\d\d)(?:T00:00:00(?:\.0+)?Z)?$/.exec(text) ?? [];
  if (day) {
    const at = parseTime(day);
    return at !== undefined && isoTime(at).startsWith(day) ? { day, timeMs: null } : null;
  }
  const timeMs = /^\d{4}-\d\d-\d\dT/.test(text) ? parseTime(text) : undefined;
  return timeMs === undefined ? null : { day: localDayKey(new Date(timeMs)), timeMs };
}

/**
 * The local day of a release. If `parseReleaseDate` doesn't know the format of `released`, uses the parsed time `at`.
 */
export const dayOfRelease = (released: unknown, at: number): string =>
  parseReleaseDate(released)?.day ?? localDayKey(new Date(at));

/**
 * When screens begin to show a release as out, in epoch milliseconds. For a date without a time, that is when the local
 * day begins, but not before midnight UTC. Undefined if `released` is invalid.
 *
 * A show may really air at midnight UTC. `hasAired` therefore decides what can be played and marked, and `datedEpisodes`
 * recognises such a show by its other episodes.
 */
export function announcedTime(released: unknown): number | undefined {
  const at = parseTime(released);
  const release = parseReleaseDate(released);
  if (at === undefined || release?.timeMs !== null) return at;
  return Math.max(at, Date.parse(`${release.day}T00:00`));
}

export function msUntilNextLocalMidnight(now: Date): number {
  const midnight = new Date(now.getFullYear(), now.getMonth(), now.getDate() + 1);
  return Math.max(1000, midnight.getTime() - now.getTime());
}
