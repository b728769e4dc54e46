import { formatLocale } from '#/i18n/localeState';
import { SUBTITLE_LANGUAGES, type SubtitleLanguage } from './subtitleLanguages';

/** A language's code, tag or name, from a setting, an add-on, a server or a file. */
export type LanguageValue = string | null | undefined;

const BY_CODE = new Map(SUBTITLE_LANGUAGES.map((row) => [row.code, row]));

/** Codes and aliases take precedence over names. A two-letter code finds the main language, not a regional form. */
const INDEX = new Map<string, string>();
for (const { code, iso1, family, aliases = [] } of SUBTITLE_LANGUAGES) {
  for (const key of [code, ...(family ? [] : [iso1]), ...aliases]) INDEX.set(key, code);
}
for (const { code, name, nativeName } of SUBTITLE_LANGUAGES) {
  for (const key of [name.toLowerCase(), nativeName.toLowerCase()]) if (!INDEX.has(key)) INDEX.set(key, code);
}

/** The language's code in `SUBTITLE_LANGUAGES`. Languages that are missing there keep their first subtag. */
export function canonicalSubtitleLanguage(value: LanguageValue): string | undefined {
  const whole = (value ?? '').trim().toLowerCase().replaceAll('_', '-');
  const [first = ''] = whole.split('-');
  return INDEX.get(whole) ?? INDEX.get(first) ?? (first || undefined);
}

export const findSubtitleLanguage = (value: LanguageValue): SubtitleLanguage | undefined =>
  BY_CODE.get(canonicalSubtitleLanguage(value) ?? '');

/**
 * Regional forms match their main language. Bosnian and Croatian match their macrolanguage, Serbo-Croatian, but not
 * each other.
 */
export function subtitleLanguageMatches(a: LanguageValue, b: LanguageValue): boolean {
  const [first, second] = [canonicalSubtitleLanguage(a), canonicalSubtitleLanguage(b)];
  if (!first || !second) return false;
  const [firstRow, secondRow] = [BY_CODE.get(first), BY_CODE.get(second)];
  return (
    (firstRow?.family ?? first) === (secondRow?.family ?? second) ||
    firstRow?.macro === second ||
    secondRow?.macro === first
  );
}

/** Index of the first preferred language that matches, or the length of the list. */
export function subtitleLanguagePreferenceRank(value: LanguageValue, preferred: readonly LanguageValue[]): number {
  const rank = preferred.findIndex((wanted) => subtitleLanguageMatches(value, wanted));
  return rank === -1 ? preferred.length : rank;
}

export const subtitleLanguageIso1 = (value: LanguageValue): string | undefined => findSubtitleLanguage(value)?.iso1;

/** The two-letter code, or a longer one if the language has none. Empty without a value. */
export const normLangCode = (value: LanguageValue): string =>
  subtitleLanguageIso1(value) ?? canonicalSubtitleLanguage(value) ?? '';

export function uiLanguageName({ iso1, name }: SubtitleLanguage): string {
  const locale = formatLocale<undefined>();
  if (!locale) return name;
  try {
    const local = new Intl.DisplayNames(locale, { type: 'language' }).of(iso1);
    if (!local || local === iso1) return name;
    return local.replace(/^./u, (first) => first.toLocaleUpperCase(locale));
  } catch {
    // The platform lacks language names in this locale.
    return name;
  }
}

export function getLanguageName(value: LanguageValue): string {
  const row = findSubtitleLanguage(value);
  return row ? uiLanguageName(row) : (value ?? '').toUpperCase();
}

export const getLanguageNativeName = (value: LanguageValue): string =>
  findSubtitleLanguage(value)?.nativeName ?? (value ?? '').toUpperCase();
