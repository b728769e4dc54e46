import { readActiveSettings } from '#/core/settings/storedSettings';
import { storage } from '#/core/storage';
import { DEV_LOADERS, SHIPPED_LOADERS } from './loaders';
import { probeLocales } from './localeProbe';
import { I18N_DEV } from './locales';
import { installPluralRules } from './pluralRules';
import { DEVICE_LOCALE_KEY, registerLocaleLoader, switchLanguage } from './setLocale';

/** Applies the user's language. Must finish before the first render, so that no other language shows first. */
export async function bootLocale(): Promise<string> {
  const own = readActiveSettings()?.uiLanguage;
  const code = await switchLanguage(typeof own === 'string' ? own : storage.getItem(DEVICE_LOCALE_KEY));
  if (I18N_DEV) await probeLocales();
  return code;
}

installPluralRules();
for (const [code, loader] of Object.entries({ ...SHIPPED_LOADERS, ...(I18N_DEV && DEV_LOADERS) })) {
  registerLocaleLoader(code, loader);
}
