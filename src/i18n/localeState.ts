import { createListeners, type Unsubscribe } from '#/platform/subscription';
import { type MessageCatalog, messagesEn } from './messagesEn';

export const DEFAULT_LOCALE = 'en';

type LocaleListener = (code: string) => void;

interface Locale {
  readonly code: string;
  readonly catalog: MessageCatalog;
}

let current: Locale = { code: DEFAULT_LOCALE, catalog: messagesEn };
const changed = createListeners<[string]>('i18n');
const subscriptions = new Map<LocaleListener, Unsubscribe>();

export function getLocale(): string {
  return current.code;
}

/** Returns a new object after every change of language. */
export function currentLocale(): Locale {
  return current;
}

/** A listener that is added twice is called once. */
export function subscribeLocale(listener: LocaleListener): Unsubscribe {
  if (!subscriptions.has(listener)) subscriptions.set(listener, changed.add(listener));
  return () => {
    subscriptions.get(listener)?.();
    subscriptions.delete(listener);
  };
}

/** Only for `setLocale`, which checks that the catalogue is available. */
export function replaceLocale(code: string, catalog: MessageCatalog): void {
  current = { code, catalog };
  changed.emit(code);
}

/** Pseudo-locales contain altered English, so their dates and numbers stay English too. */
export function isEnglishLike(code: string): boolean {
  return code === 'en' || code.startsWith('en-') || code === 'ar-XB';
}

export function withLatinDigits(tag: string): string {
  return tag.includes('-u-') ? tag : `${tag}-u-nu-latn`;
}

/**
 * The locale for `Intl` formatting. In English, `fallback` is used instead: undefined for the device's locale, or
 * "en-GB" for day-month order.
 */
export function formatLocale<Fallback extends string | [] | undefined>(fallback?: Fallback): string | Fallback {
  return isEnglishLike(current.code) ? (fallback as Fallback) : withLatinDigits(current.code);
}
