import { durationCompact } from '#/i18n/durations';
import { SHORT_MONTHS, SHORT_WEEKDAYS } from '#/i18n/localNames';
import { t } from '#/i18n/messages';
import type { DayActivity, DeviceTime, RhythmPeak } from './insightsReport';

// Weekdays count from Monday as 0.

const WEEKDAY_KEYS = ['mon', 'tue', 'wed', 'thu', 'fri', 'sat', 'sun'];
export const WEEKDAYS = [...WEEKDAY_KEYS.keys()];
export const RHYTHM_COLUMNS = ['00', '03', '06', '09', '12', '15', '18', '21'];

/** The messages that name them. */
export const DEVICE_NAMES = {
  tv: '~12bu9l7',
  phone: '~6ny86j',
  desktop: '~yc5ygn',
  web: '~e32xe3',
  other: '~4h0pip',
} as const;
type DeviceKind = keyof typeof DEVICE_NAMES;

export const weekdayName = (weekday: number): string => SHORT_WEEKDAYS[(weekday + 1) % 7] ?? '';
export const formatDuration = (seconds: number): string => durationCompact(Math.round(Math.max(0, seconds) / 60));

/** 0 for nothing, else the quarter of the largest value that it lies in. */
export const heatLevel = (value: number, max: number): number =>
  value > 0 && max > 0 ? Math.min(4, Math.ceil((4 * value) / max)) : 0;

export function parseDay(date: string): { weekday: number; day: number; month: string } | null {
  if (!/^\d{4}-\d\d-\d\d$/.test(date)) return null;
  const [year = 0, month = 0, day = 0] = date.split('-').map(Number);
  return {
    weekday: (new Date(Date.UTC(year, month - 1, day)).getUTCDay() + 6) % 7,
    day,
    month: SHORT_MONTHS[month - 1] ?? '',
  };
}

/** "Mon 5 Jan" */
export function dayLabel(date: string): string {
  const parsed = parseDay(date);
  return parsed ? `${weekdayName(parsed.weekday)} ${parsed.day} ${parsed.month}` : date;
}

/** Of equal days the first. */
export const bestDay = (days: readonly DayActivity[]): DayActivity | undefined =>
  days.reduce<DayActivity | undefined>((best, day) => (day.seconds > (best?.seconds ?? 0) ? day : best), undefined);

interface CalendarCell extends DayActivity {
  level: number;
  label: string;
}

/** Seven slots from Monday on; those outside the window are empty. */
export type CalendarWeek = (CalendarCell | undefined)[];

export function calendarWeeks(days: readonly DayActivity[]): CalendarWeek[] {
  const max = bestDay(days)?.seconds ?? 0;
  const lead = parseDay(days[0]?.date ?? '')?.weekday ?? 0;
  const cells = days.map(({ date, seconds }) => {
    const day = dayLabel(date);
    const label = seconds > 0 ? t('~19361rz', { day, duration: formatDuration(seconds) }) : t('~1ksvhg2', { day });
    return { date, seconds, label, level: heatLevel(seconds, max) };
  });
  const length = Math.ceil((lead + cells.length) / 7);
  return Array.from({ length }, (_, week) => WEEKDAYS.map((weekday) => cells[week * 7 + weekday - lead]));
}

export function trendSentence(current: number, previous: number, range: string): string | null {
  if (!(previous > 0)) return null;
  const change = (current - previous) / previous;
  const isYear = range === 'year';
  if (Math.abs(change) < 0.05) return isYear ? t('~m0tg9p') : t('~1v7eewy');
  const pct = String(Math.round(Math.abs(change) * 100));
  if (change > 0) return isYear ? t('~1owsgim', { pct }) : t('~1n88yhr', { pct });
  return isYear ? t('~6sjaj2', { pct }) : t('~1t9otfz', { pct });
}

export function finishedLine(episodeCount: number, filmCount: number): string {
  const [episodes, films] = [String(episodeCount), String(filmCount)];
  if (episodeCount > 0 && filmCount > 0) return t('~mu57sy', { episodeCount, episodes, filmCount, films });
  if (episodeCount > 0) return t('~usx5oj', { episodeCount, episodes });
  return filmCount > 0 ? t('~1e8cezs', { filmCount, films }) : t('~xxkfkp');
}

const hoursOf = (block: number) => ({ from: RHYTHM_COLUMNS[block] ?? '', to: RHYTHM_COLUMNS[block + 1] ?? '24' });

/** Nights, mornings, afternoons and evenings: two blocks each. */
const PRIME_TIMES = ['~xdjblo', '~1hnecim', '~mnfd1e', '~1smsfsa'];

export function primeTimeSentence(peak: RhythmPeak | null | undefined): string | null {
  if (!peak) return null;
  const weekday = WEEKDAY_KEYS[peak.weekday];
  const message = PRIME_TIMES[Math.floor(peak.block / 2)];
  return weekday && message ? t(message, { weekday, ...hoursOf(peak.block) }) : null;
}

export function rhythmCellLabel(day: number, block: number, seconds: number): string {
  const weekday = weekdayName(day);
  const { from, to } = hoursOf(block);
  return seconds > 0
    ? t('~1hzmnwv', { weekday, from, to, duration: formatDuration(seconds) })
    : t('~1a6io7s', { weekday, from, to });
}

/** Whole percentages that add up to 100: the spare points go to the largest remainders. */
export function deviceShares(devices: readonly DeviceTime[]): { kind: DeviceKind; pct: number }[] {
  const used = devices.filter(({ seconds }) => seconds > 0);
  const total = used.reduce((sum, { seconds }) => sum + seconds, 0);
  const shares = used.map(({ kind, seconds }) => ({ kind, exact: (seconds / total) * 100 }));
  const spare = 100 - shares.reduce((sum, { exact }) => sum + Math.floor(exact), 0);
  const raised = [...shares].sort((a, b) => (b.exact % 1) - (a.exact % 1)).slice(0, spare);
  return shares.map((share) => ({
    kind: Object.hasOwn(DEVICE_NAMES, share.kind) ? (share.kind as DeviceKind) : 'other',
    pct: Math.floor(share.exact) + Number(raised.includes(share)),
  }));
}

export function pausedLabel(daysAgo: number): string {
  if (daysAgo <= 0) return t('~13hlug5');
  return daysAgo === 1 ? t('~7gp8lk') : t('~1c9h14g', { daysAgo: String(daysAgo) });
}

const SMALL_WORDS = ['the', 'a', 'an', 'of', 'and', 'de', 'het', 'een'];

export function titleInitials(title: string): string {
  const all = title.match(/[\p{L}\p{N}]+/gu) ?? [];
  const telling = all.filter((word) => !SMALL_WORDS.includes(word.toLowerCase()));
  const [first, ...more] = (telling.length > 0 ? telling : all).map((word) => [...word]);
  return first ? `${first[0]}${more.at(-1)?.[0] ?? first[1] ?? ''}`.toUpperCase() : '?';
}
