import { formatLocale } from '#/i18n/localeState';
import { type Agenda, type AgendaRow, addDays, noonOf } from './calendarAgenda';

/** YYYY-MM */
type CalendarMonth = string;
type RowsByDay = ReadonlyMap<string, readonly AgendaRow[]>;

export interface MonthCell {
  day: string;
  /** The day of the month. */
  date: number;
  inMonth: boolean;
  isToday: boolean;
  /** A row for each series whose poster is shown, at most `MAX_THUMBS`. */
  thumbs: AgendaRow[];
  /** Number of series on this day that aren't in `thumbs`. */
  overflow: number;
}

const MAX_THUMBS = 2;

export const monthOf = (day: string): CalendarMonth => day.slice(0, 7);

export function shiftMonth(month: CalendarMonth, delta: number): CalendarMonth {
  const first = new Date(`${month}-01`);
  first.setUTCMonth(first.getUTCMonth() + delta);
  return monthOf(first.toISOString());
}

export const rowsByDay = ({ recent, upcoming }: Agenda): RowsByDay =>
  new Map([...recent, ...upcoming].map(({ day, rows }) => [day, rows]));

/** The month as full weeks from Monday. Each day's rows must start with unwatched ones, which then get the posters. */
export function buildMonthGrid(month: CalendarMonth, rows: RowsByDay, today: string): MonthCell[][] {
  const cellOf = (day: string): MonthCell => {
    const ofDay = rows.get(day) ?? [];
    const series = ofDay.filter((row) => row === ofDay.find(({ seriesId }) => seriesId === row.seriesId));
    const thumbs = series.slice(0, MAX_THUMBS);
    return {
      day,
      date: Number(day.slice(8)),
      inMonth: monthOf(day) === month,
      isToday: day === today,
      thumbs,
      overflow: series.length - thumbs.length,
    };
  };
  const first = `${month}-01`;
  const weeks: MonthCell[][] = [];
  for (
    let monday = addDays(first, -((new Date(first).getUTCDay() + 6) % 7));
    monthOf(monday) <= month;
    monday = addDays(monday, 7)
  ) {
    weeks.push(Array.from({ length: 7 }, (_, weekday) => cellOf(addDays(monday, weekday))));
  }
  return weeks;
}

export function defaultSelectedDay(month: CalendarMonth, today: string, rows: RowsByDay): string {
  const isThisMonth = monthOf(today) === month;
  if (isThisMonth && rows.has(today)) return today;
  const [earliest] = [...rows.keys()].filter((day) => monthOf(day) === month).sort();
  return earliest ?? (isThisMonth ? today : `${month}-01`);
}

const A_MONDAY = '2024-01-01';

export const weekdayHeaders = (locale = formatLocale()): string[] =>
  Array.from({ length: 7 }, (_, weekday) =>
    noonOf(addDays(A_MONDAY, weekday)).toLocaleDateString(locale, { weekday: 'narrow' }),
  );

/**
 * Locale for dates in the month grid, whose months are Gregorian. Persian and Islamic months begin on other days, so
 * browsers with those calendars get a Gregorian locale. A Buddhist calendar differs only in the year.
 */
export function gridLocale(own = formatLocale<undefined>()): string | undefined {
  const { calendar, locale } = new Intl.DateTimeFormat(own).resolvedOptions();
  return /^(persian|islamic)/.test(calendar) ? `${new Intl.Locale(locale, { calendar: 'gregory' })}` : own;
}

export const monthTitle = (month: CalendarMonth, locale = gridLocale()): string =>
  noonOf(`${month}-01`).toLocaleDateString(locale, { month: 'long', year: 'numeric' });
