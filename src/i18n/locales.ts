interface LocaleInfo {
  readonly code: string;
  /** The language's name in the language itself. */
  readonly name: string;
  readonly dir: 'ltr' | 'rtl';
  /** "pseudo" is altered English, used to find texts that aren't translated or don't fit. */
  readonly status: 'source' | 'pseudo' | 'planned' | 'shipped';
}

/** With `VITE_I18N_DEV=1` at build time every language can be chosen, finished or not. */
export const I18N_DEV: boolean = import.meta.env.VITE_I18N_DEV === '1';

const planned = (code: string, name: string): LocaleInfo => ({ code, name, dir: 'ltr', status: 'planned' });

/** In the order of the language picker. If several match the device's language, the first is used. */
export const ALL_LOCALES: readonly LocaleInfo[] = [
  { code: 'en', name: 'English', dir: 'ltr', status: 'source' },
  { code: 'en-XA', name: '[Ēñĝļîšĥ]', dir: 'ltr', status: 'pseudo' },
  { code: 'ar-XB', name: '\u202eEnglish\u202c', dir: 'rtl', status: 'pseudo' },
  { code: 'ar', name: 'العربية', dir: 'rtl', status: 'planned' },
  planned('es', 'Español'),
  planned('fr', 'Français'),
  planned('pt-BR', 'Português (Brasil)'),
  planned('ro', 'Română'),
  planned('tr', 'Türkçe'),
  planned('nl', 'Nederlands'),
  planned('it', 'Italiano'),
  planned('de', 'Deutsch'),
  planned('id', 'Bahasa Indonesia'),
  planned('el', 'Ελληνικά'),
  planned('hr', 'Hrvatski'),
];

export const ENABLED_LOCALES: readonly LocaleInfo[] = ALL_LOCALES.filter(
  ({ status }) => I18N_DEV || status === 'source' || status === 'shipped',
);

/** Languages with a catalogue, except English. */
export const MESSAGE_FILES: readonly string[] = ALL_LOCALES.filter(({ status }) => status !== 'source')
  .map(({ code }) => code)
  .sort();

export function isEnabledLocale(code: string): boolean {
  return ENABLED_LOCALES.some((locale) => locale.code === code);
}

export function localeDir(code: string): LocaleInfo['dir'] {
  return ALL_LOCALES.find((locale) => locale.code === code)?.dir ?? 'ltr';
}

const baseLanguage = (tag: string): string => (tag.split(/[-_]/)[0] ?? '').toLowerCase();

/**
 * Finds an enabled language for a device's preferred languages, `tags`. Each is matched exactly, else by its base
 * language, before the next is tried.
 */
export function negotiateLocale(tags: readonly (string | undefined)[]): string | undefined {
  const candidates = ENABLED_LOCALES.filter(({ status }) => status !== 'pseudo');
  for (const tag of tags) {
    const wanted = tag?.trim() ?? '';
    if (wanted === '') continue;
    const match =
      candidates.find(({ code }) => code.toLowerCase() === wanted.toLowerCase()) ??
      candidates.find(({ code }) => baseLanguage(code) === baseLanguage(wanted));
    if (match) return match.code;
  }
  return undefined;
}
