import { getLocale, isEnglishLike } from './localeState';

const JANUARY_4_2026_SUNDAY = 4;

/**
 * Returns a list of short month or weekday names. Its items are always in the current language, even if the list is a
 * module's constant and the language changes later. `offset` is 1 for weekdays that start on Monday.
 */
export function localNames(kind: 'month' | 'weekday', english: readonly string[], offset = 0): readonly string[] {
  const byLocale = new Map<string, readonly string[]>();

  function namesNow(): readonly string[] {
    const code = getLocale();
    if (isEnglishLike(code)) return english;
    let names = byLocale.get(code);
    if (!names) {
      names = makeNames(code);
      byLocale.set(code, names);
    }
    return names;
  }

  function makeNames(code: string): readonly string[] {
    try {
      const format = new Intl.DateTimeFormat(code, { [kind]: 'short', timeZone: 'UTC' });
      return english.map((_, index) =>
        format.format(
          kind === 'month' ? Date.UTC(2026, index, 15) : Date.UTC(2026, 0, JANUARY_4_2026_SUNDAY + offset + index),
        ),
      );
    } catch {
      // The platform doesn't support this language's dates.
      return [...english];
    }
  }

  return new Proxy<readonly string[]>([], {
    get(_, key) {
      const names = namesNow();
      const value = Reflect.get(names, key);
      return typeof value === 'function' ? value.bind(names) : value;
    },
    has: (_, key) => Reflect.has(namesNow(), key),
  });
}

export const SHORT_MONTHS = localNames('month', 'Jan Feb Mar Apr May Jun Jul Aug Sep Oct Nov Dec'.split(' '));
/** Starts on Sunday. */
export const SHORT_WEEKDAYS = localNames('weekday', 'Sun Mon Tue Wed Thu Fri Sat'.split(' '));

/** "3 Oct 2023" for a day as YYYY-MM-DD, "Oct 2023" for a month as YYYY-MM, "Fri 3 Oct" with a weekday and no year. */
export function dateText(date: string, { hasWeekday = false, hasYear = true } = {}): string {
  const [year, month, day] = date.split('-');
  const weekday = new Date(Date.UTC(Number(year), Number(month) - 1, Number(day))).getUTCDay();
  const words = [
    hasWeekday && SHORT_WEEKDAYS[weekday],
    day && Number(day),
    SHORT_MONTHS[Number(month) - 1],
    hasYear && year,
  ];
  return words.filter(Boolean).join(' ');
}
