import { readActiveSettings } from '#/core/settings/storedSettings';
import { keyValueStorage } from '#/core/storage';
import { DEV_LOADERS, SHIPPED_LOADERS } from './loaders';
import { probeLocales } from './localeProbe';
import { I18N_DEV } from './locales';
import { installPluralRules } from './pluralRules';
import { DEVICE_LOCALE_KEY, registerLocaleLoader, resolveUiLanguage, setLocale } from './setLocale';

export function bootLocale(): string {
  const own = readActiveSettings()?.uiLanguage;
  return setLocale(resolveUiLanguage(typeof own === 'string' ? own : keyValueStorage.getItem(DEVICE_LOCALE_KEY)));
}

// Loading this module sets the language, so it is loaded before the first module that draws.
installPluralRules();
for (const [code, loader] of Object.entries({ ...SHIPPED_LOADERS, ...(I18N_DEV && DEV_LOADERS) })) {
  registerLocaleLoader(code, loader);
}
bootLocale();
if (I18N_DEV) probeLocales();
