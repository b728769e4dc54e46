/** The user's preferred languages in order, as tags such as "en-GB". */
export function deviceLocales(): string[] {
  return typeof navigator === 'undefined' ? ['en'] : [...navigator.languages];
}

export function isRightToLeft(): boolean {
  return typeof document !== 'undefined' && document.documentElement.dir === 'rtl';
}

export function setRightToLeft(rightToLeft: boolean): void {
  if (typeof document !== 'undefined') document.documentElement.dir = rightToLeft ? 'rtl' : 'ltr';
}

/** Sets the page's language for screen readers, spell checkers and `text-transform`. */
export function setPageLanguage(tag: string): void {
  if (typeof document !== 'undefined') document.documentElement.lang = tag;
}

export const deviceTimeZone = (): string | undefined =>
  new Intl.DateTimeFormat().resolvedOptions().timeZone || undefined;
