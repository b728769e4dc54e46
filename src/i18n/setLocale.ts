import { storage } from '#/core/storage';
import { deviceLocales, isRightToLeft, setPageLanguage, setRightToLeft } from '#/platform/device/locales';
import { fetchCatalog, type LocaleLoader } from './loaders';
import { DEFAULT_LOCALE, getLocale, replaceLocale } from './localeState';
import { isEnabledLocale, localeDir, negotiateLocale } from './locales';
import { type MessageCatalog, messagesEn } from './messagesEn';

/** The last choice on this device, used at the next start if the profile has none. */
export const DEVICE_LOCALE_KEY = 'kinzo.uiLanguage';

const loaders = new Map<string, LocaleLoader>([[DEFAULT_LOCALE, () => messagesEn]]);

export function registerLocaleLoader(code: string, loader: LocaleLoader): void {
  loaders.set(code, loader);
}

function loadCatalog(code: string): MessageCatalog | undefined {
  try {
    return loaders.get(code)?.();
  } catch (error) {
    console.warn(`[i18n] ${code} could not be loaded:`, error instanceof Error ? error.message : 'unknown');
    return undefined;
  }
}

/** Changes the language, unless its catalogue isn't available. Returns the language that is now in use. */
export function setLocale(code: string): string {
  const target = isEnabledLocale(code) ? code : DEFAULT_LOCALE;
  if (target === getLocale()) return target;
  const catalog = loadCatalog(target);
  if (catalog) replaceLocale(target, catalog);
  return getLocale();
}

/** Returns the chosen language. If the choice is empty or not enabled, the device's languages decide. */
export function resolveUiLanguage(choice: string | null | undefined): string {
  if (choice && isEnabledLocale(choice)) return choice;
  try {
    return negotiateLocale(deviceLocales()) ?? DEFAULT_LOCALE;
  } catch {
    return DEFAULT_LOCALE;
  }
}

let newestSwitch = 0;

/**
 * Loads and applies the language for a choice, including the page's direction. The later of two concurrent calls wins.
 */
export async function switchLanguage(choice: string | null | undefined): Promise<string> {
  const own = ++newestSwitch;
  const code = resolveUiLanguage(choice);
  await fetchCatalog(code);
  if (own !== newestSwitch) return getLocale();
  const rightToLeft = localeDir(setLocale(code)) === 'rtl';
  if (isRightToLeft() !== rightToLeft) setRightToLeft(rightToLeft);
  setPageLanguage(getLocale());
  return getLocale();
}

/** Stores and applies the active profile's choice. An empty string means the device's languages. */
export async function applyUiLanguage(choice: string): Promise<void> {
  storage.setItem(DEVICE_LOCALE_KEY, choice);
  await switchLanguage(choice);
}
