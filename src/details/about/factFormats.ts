/*
 * Formats dates, runtimes, amounts and statuses as the short translated texts around a title. A
 * formatter mostly answers null for input it can't use, and callers take that as a sign to leave
 * the fact out. seriesStatus is the common source of the status tile and of statusLine, while
 * factLine collects the facts below a title and prefers the backend's values to the add-on's. Days
 * are compared as plain strings, so `today` must be YYYY-MM-DD too.
 */
import { dateText } from '#/i18n/localNames';
import { t } from '#/i18n/messages';
import type { DetailsExtra } from './detailsExtra';

/**
 * The whole text must be a zero-padded day, so "2025-3-4" or a full timestamp fails and its date
 * isn't shown.
 */
const isDay = (text: string | null | undefined): text is string =>
  /^\d{4}-(0[1-9]|1[0-2])-(0[1-9]|[12]\d|3[01])$/.test(text ?? '');

/** For example "4 Mar 2025". */
export const aboutDate = (text: string | null | undefined): string | null => (isDay(text) ? dateText(text) : null);

/** For example "Tue 4 Mar", with the year if it isn't the current one. */
const shortAirDate = (text: string, today: string): string | null =>
  isDay(text) ? dateText(text, { hasWeekday: true, hasYear: !today.startsWith(text.slice(0, 4)) }) : null;

/**
 * Needs only four digits at the start, so it also works for text that isDay rejects, such as
 * "2020".
 */
const leadingYear = (text: string | null | undefined) => /^\d{4}/.exec(text ?? '')?.[0];

function factRuntimeLabel(minutes: number | null | undefined): string | null {
  if (!minutes || minutes < 0 || !Number.isFinite(minutes)) return null;
  const hours = String(Math.floor(minutes / 60));
  // 135 minutes give "2h 15m", 120 give "2h" and 45 give "45m".
  const rest = String(Math.round(minutes % 60));
  if (hours === '0') return t('{m}m', { m: rest });
  return rest === '0' ? t('{h}h', { h: hours }) : t('{hours}h {rest}m', { hours, rest });
}

interface SeriesStatusLabel {
  label: string;
  detail: string | null;
}

function returningLabel({ nextEpisode: next }: DetailsExtra, today: string): string {
  // Zero-padded days sort as text, so `>=` compares them correctly and an episode that airs today
  // still counts. A past or malformed date falls back to the plain label.
  const when = next?.airDate && next.airDate >= today ? shortAirDate(next.airDate, today) : null;
  if (!when) return t('Returning series');
  // Episode 1 means that the next date opens a season. An unknown episode number gets the general
  // wording.
  return next?.episode === 1 ? t('New season on {when}', { when }) : t('New episodes · next on {when}', { when });
}

export function seriesStatus(extra: DetailsExtra | null, today: string): SeriesStatusLabel | null {
  // These are the backend's untranslated texts, so they must match exactly. Missing info or
  // another status gives null, and no status is shown.
  switch (extra?.status) {
    case 'Returning Series':
      return { label: returningLabel(extra, today), detail: null };
    case 'In Production':
      return { label: t('In production'), detail: null };
    case 'Planned':
      return { label: t('Announced'), detail: null };
    case 'Canceled':
      return { label: t('Canceled'), detail: null };
    case 'Ended': {
      const year = leadingYear(extra.lastAired);
      return { label: t('Ended'), detail: year ? t('Ended in {year}', { year }) : null };
    }
    default:
      return null;
  }
}

export function statusLine(extra: DetailsExtra | null, today: string): string | null {
  const status = seriesStatus(extra, today);
  // The detail replaces the label because it already contains it: "Ended in 2020" instead of
  // "Ended".
  return status && (status.detail ?? status.label);
}

interface FactItem {
  kind: 'certification' | 'year' | 'seasons' | 'runtime' | 'genre';
  text: string;
}

/** All but `extra` comes from the add-on. */
interface FactSources {
  type: string;
  extra: DetailsExtra | null;
  year?: string | number;
  runtimeMinutes?: number;
  seasonCount?: number;
  genres?: readonly string[];
}

const yearSpan = (first: string, last: string | undefined) => (last && last !== first ? `${first}-${last}` : first);

function yearsOf({ type, extra, year }: FactSources): string | undefined {
  const aired = leadingYear(extra?.firstAired);
  // The backend's year wins over the add-on's. A series that ran from 2008 to 2013 gives
  // "2008-2013", but only "2008" while it is running, and a film gets just its release year.
  if (aired) return yearSpan(aired, type === 'series' && !extra?.running ? leadingYear(extra?.lastAired) : undefined);
  // Takes one year or a span with any of three dashes: "2008–2013" gives both years, "2008–" only
  // the first. Without a match, the empty array leaves `first` undefined.
  const [, first, last] = /(\d{4})(?:\s*[-–—]\s*(\d{4}))?/.exec(String(year ?? '')) ?? [];
  return first && yearSpan(first, last);
}

/** Returns the short facts below a title. */
export function factLine(sources: FactSources): FactItem[] {
  const { type, extra, runtimeMinutes, seasonCount, genres = [] } = sources;
  const item = (kind: FactItem['kind'], text: string | null | undefined) => (text ? [{ kind, text }] : []);
  // With `??`, a backend count of 0 isn't replaced by the add-on's count, and 0 seasons then show
  // nothing.
  const seasons = extra?.counts.seasons ?? seasonCount ?? 0;
  const length =
    type === 'series'
      ? item(
          'seasons',
          seasons > 0
            ? t('{seasons} season{when, select, true {s} other {}}', {
                seasons: String(seasons),
                when: String(seasons > 1),
              })
            : null,
        )
      : item('runtime', factRuntimeLabel(extra?.runtime ?? runtimeMinutes));
  // The order here is the order of display. At most three genres are kept, so the line stays
  // short.
  return [
    ...item('certification', extra?.certification),
    ...item('year', yearsOf(sources)),
    ...length,
    ...genres.slice(0, 3).flatMap((genre) => item('genre', genre)),
  ];
}

/** Rounds to one decimal, without a trailing zero. */
export const shortDecimal = (number: number): string => String(Number(number.toFixed(1)));

/**
 * Must run from large to small, since aboutMoney takes the first unit that fits.
 */
const MONEY_UNITS = [
  { size: 1e9, letter: 'B' },
  { size: 1e6, letter: 'M' },
  { size: 1e3, letter: 'K' },
];

export function aboutMoney(amount: number | null | undefined): string | null {
  if (!amount || amount < 0) return null;
  const unit = MONEY_UNITS.find(({ size }) => amount >= size);
  // 2,500,000 is the first to fit M and gives "$2.5M". An amount below 1,000 has no unit: 950
  // gives "$950".
  return unit ? `$${shortDecimal(amount / unit.size)}${unit.letter}` : `$${amount}`;
}

export function aboutRuntime(text: string | null | undefined): string | null {
  // Only plain minutes such as "45 min" are translated. Other text, such as "1h 30min", is
  // returned unchanged.
  const m = /^\s*(\d{1,4})\s*min\s*$/.exec(text ?? '')?.[1];
  return m ? t('{m} min', { m }) : (text ?? null);
}
