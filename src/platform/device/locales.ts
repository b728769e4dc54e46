/** The user's languages, most wanted first, as tags such as "en-GB". */
export function deviceLocales(): string[] {
  return typeof navigator === 'undefined' ? ['en'] : [...navigator.languages];
}

export function isRightToLeft(): boolean {
  return typeof document !== 'undefined' && document.documentElement.dir === 'rtl';
}

/** Turns the whole page's writing direction at once. */
export function setRightToLeft(rightToLeft: boolean): void {
  if (typeof document !== 'undefined') document.documentElement.dir = rightToLeft ? 'rtl' : 'ltr';
}

/** Screen readers, spelling checks and capitals without accents go by this. */
export function setPageLanguage(tag: string): void {
  if (typeof document !== 'undefined') document.documentElement.lang = tag;
}

/** Such as "America/New_York". */
export const deviceTimeZone = (): string | undefined =>
  new Intl.DateTimeFormat().resolvedOptions().timeZone || undefined;
