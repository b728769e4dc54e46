/** Epoch milliseconds of a time written as text; nothing for what can't be read as one. */
export function timeOf(value: unknown): number | undefined {
  const at = typeof value === 'string' ? Date.parse(value) : Number.NaN;
  return Number.isFinite(at) ? at : undefined;
}

export const isoTime = (at: number): string => new Date(at).toISOString();

/** Rows of the same time keep their order; those without a readable one come last. */
export function newestFirst<Row>(rows: readonly Row[], timeText: (row: Row) => unknown): Row[] {
  return rows
    .map((row) => ({ row, at: timeOf(timeText(row)) ?? 0 }))
    .sort((a, b) => b.at - a.at)
    .map(({ row }) => row);
}

/** The calendar day in the device's time zone, as YYYY-MM-DD. Such texts compare as their days do. */
export function localDayKey(date: Date): string {
  const twoDigits = (number: number) => String(number).padStart(2, '0');
  return `${date.getFullYear()}-${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())}`;
}
