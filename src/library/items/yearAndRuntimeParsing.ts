const within = (value: number, low: number, high: number) => (value >= low && value <= high ? value : undefined);

/** Uses the first four digits of a text such as "1999-2004". */
export function parseYear(value: unknown): number | undefined {
  const year = typeof value === 'string' ? Number(/\d{4}/.exec(value)?.[0]) : value;
  return typeof year === 'number' && Number.isInteger(year) ? within(year, 1900, 2100) : undefined;
}

/** Falls back to `releaseInfo`, the years in which a series ran, since many add-ons send only that. */
export const titleYear = (meta: { year?: unknown; releaseInfo?: unknown } | null | undefined): number | undefined =>
  parseYear(meta?.year) ?? parseYear(meta?.releaseInfo);

/** Whole minutes, from a number or from a text such as "1h 30min" or "90". */
export function parseRuntimeMinutes(value: unknown): number | undefined {
  if (typeof value === 'number') return within(Math.round(value), 1, 9999);
  if (typeof value !== 'string') return undefined;
  const hours = /(?<!\d)(\d+)\s*h/i.exec(value)?.[1];
  const minutes = /(?<!\d)(\d+)\s*m/i.exec(value)?.[1];
  const isBare = hours === undefined && minutes === undefined;
  const total = isBare ? Number(/\d+/.exec(value)?.[0]) : Number(hours ?? 0) * 60 + Number(minutes ?? 0);
  return within(total, 1, 9999);
}
