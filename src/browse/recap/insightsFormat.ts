import { durationCompact } from '#/i18n/durations';
import { dateText, SHORT_MONTHS, SHORT_WEEKDAYS } from '#/i18n/localNames';
import { message, t } from '#/i18n/messages';
import { isAnimeCatalogId } from '#/library/episodes/animeRefs';
import { isFullImdbId } from '#/library/titles/fullImdbId';
import type { DayActivity, DeviceTime, RhythmPeak, TopTitle } from './insightsReport';

// Weekdays count from Monday as 0.

const WEEKDAY_KEYS = ['mon', 'tue', 'wed', 'thu', 'fri', 'sat', 'sun'];
export const WEEKDAYS = [...WEEKDAY_KEYS.keys()];
export const RHYTHM_COLUMNS = ['00', '03', '06', '09', '12', '15', '18', '21'];

export const DEVICE_NAMES = {
  tv: message('TV'),
  phone: message('Phone'),
  desktop: message('Desktop'),
  web: message('Browser'),
  other: message('Other|device'),
} as const;
type DeviceKind = keyof typeof DEVICE_NAMES;

export const weekdayName = (weekday: number): string => SHORT_WEEKDAYS[(weekday + 1) % 7] ?? '';
export const formatDuration = (seconds: number): string => durationCompact(Math.round(Math.max(0, seconds) / 60));

/** 0 for nothing, else 1 to 4: the quarter of `max` that includes `value`. */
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
export const dayLabel = (date: string): string =>
  parseDay(date) ? dateText(date, { hasWeekday: true, hasYear: false }) : date;

/** The day with the most watch time, or the first of several. */
export const bestDay = (days: readonly DayActivity[]): DayActivity | undefined =>
  days.reduce<DayActivity | undefined>((best, day) => (day.seconds > (best?.seconds ?? 0) ? day : best), undefined);

interface CalendarCell extends DayActivity {
  level: number;
  label: string;
}

/** Seven days from Monday; undefined outside the report's window. */
export type CalendarWeek = (CalendarCell | undefined)[];

export function calendarWeeks(days: readonly DayActivity[]): CalendarWeek[] {
  const max = bestDay(days)?.seconds ?? 0;
  const lead = parseDay(days[0]?.date ?? '')?.weekday ?? 0;
  const cells = days.map(({ date, seconds }) => {
    const day = dayLabel(date);
    const label =
      seconds > 0
        ? t('{day}: {duration}', { day, duration: formatDuration(seconds) })
        : t('{day}: nothing watched', { day });
    return { date, seconds, label, level: heatLevel(seconds, max) };
  });
  const length = Math.ceil((lead + cells.length) / 7);
  return Array.from({ length }, (_, week) => WEEKDAYS.map((weekday) => cells[week * 7 + weekday - lead]));
}

export function trendSentence(current: number, previous: number, range: string): string | null {
  if (!(previous > 0)) return null;
  const change = (current - previous) / previous;
  const isYear = range === 'year';
  if (Math.abs(change) < 0.05) return isYear ? t('About the same as last year.') : t('About the same as last month.');
  const pct = String(Math.round(Math.abs(change) * 100));
  if (change > 0)
    return isYear ? t('{pct}% more than last year.', { pct }) : t('{pct}% more than last month.', { pct });
  return isYear ? t('{pct}% less than last year.', { pct }) : t('{pct}% less than last month.', { pct });
}

export function finishedLine(episodeCount: number, filmCount: number): string {
  const [episodes, films] = [String(episodeCount), String(filmCount)];
  if (episodeCount > 0 && filmCount > 0)
    return t(
      '{episodeCount, plural, one {{episodes} episode} other {{episodes} episodes}}, {filmCount, plural, one {{films} film} other {{films} films}}',
      { episodeCount, episodes, filmCount, films },
    );
  if (episodeCount > 0)
    return t('{episodeCount, plural, one {{episodes} episode} other {{episodes} episodes}}', {
      episodeCount,
      episodes,
    });
  return filmCount > 0
    ? t('{filmCount, plural, one {{films} film} other {{films} films}}', { filmCount, films })
    : t('Nothing finished yet');
}

const hoursOf = (block: number) => ({ from: RHYTHM_COLUMNS[block] ?? '', to: RHYTHM_COLUMNS[block + 1] ?? '24' });

/** Texts for nights, mornings, afternoons and evenings, each of which has two blocks of three hours. */
const PRIME_TIMES = [
  message(
    'Your prime time: {weekday, select, mon {Monday} tue {Tuesday} wed {Wednesday} thu {Thursday} fri {Friday} sat {Saturday} other {Sunday}} nights, {from}:00 to {to}:00',
  ),
  message(
    'Your prime time: {weekday, select, mon {Monday} tue {Tuesday} wed {Wednesday} thu {Thursday} fri {Friday} sat {Saturday} other {Sunday}} mornings, {from}:00 to {to}:00',
  ),
  message(
    'Your prime time: {weekday, select, mon {Monday} tue {Tuesday} wed {Wednesday} thu {Thursday} fri {Friday} sat {Saturday} other {Sunday}} afternoons, {from}:00 to {to}:00',
  ),
  message(
    'Your prime time: {weekday, select, mon {Monday} tue {Tuesday} wed {Wednesday} thu {Thursday} fri {Friday} sat {Saturday} other {Sunday}} evenings, {from}:00 to {to}:00',
  ),
];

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
    ? t('{weekday} {from}:00 to {to}:00: {duration}', { weekday, from, to, duration: formatDuration(seconds) })
    : t('{weekday} {from}:00 to {to}:00: nothing', { weekday, from, to });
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
  if (daysAgo <= 0) return t('Paused today');
  return daysAgo === 1 ? t('Paused yesterday') : t('Paused {daysAgo} days ago', { daysAgo: String(daysAgo) });
}

/**
 * The type with which to open a title's page. Backends may name the type of a series as they like. Titles without an
 * IMDb or anime id, such as channels, are only known under their own type.
 */
export function detailsTypeOf({ imdbId, type }: Pick<TopTitle, 'imdbId' | 'type'>): string {
  const isSeries = isFullImdbId(imdbId) || isAnimeCatalogId(imdbId) || !type;
  return isSeries && type !== 'movie' ? 'series' : type;
}
