import { afterEach, expect, test, vi } from 'vitest';
import { message } from './messages';

/** Loads the language modules of a build with or without `VITE_I18N_DEV`, on a device with these `languages`. */
async function startLocales({ dev = false, languages = ['en-GB'], stored = {} as Record<string, string> }) {
  vi.resetModules();
  vi.stubEnv('VITE_I18N_DEV', dev ? '1' : '');
  const page = { rightToLeft: false };
  vi.doMock('#/platform/device/locales', () => ({
    deviceLocales: () => languages,
    setPageLanguage: () => {},
    isRightToLeft: () => page.rightToLeft,
    setRightToLeft: (on: boolean) => {
      page.rightToLeft = on;
    },
  }));
  const { storage } = await import('#/core/storage');
  for (const [key, value] of Object.entries(stored)) storage.set(key, value);
  const locales = await import('./locales');
  const state = await import('./localeState');
  const { t } = await import('./messages');
  return { ...locales, ...state, ...(await import('./setLocale')), t, storage, page };
}

afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

test('without the flag everything is English', async () => {
  const { resolveUiLanguage, setLocale, applyUiLanguage, localeDir, page, storage } = await startLocales({
    languages: ['fr-CA'],
  });
  expect(['de', 'fr-CA', '', undefined].map(resolveUiLanguage)).toEqual(['en', 'en', 'en', 'en']);
  expect(setLocale('de')).toBe('en');
  expect(['ar', 'ar-XB', 'he'].map(localeDir)).toEqual(['rtl', 'rtl', 'ltr']);
  page.rightToLeft = true;
  await applyUiLanguage('ar');
  expect(page.rightToLeft).toBe(false);
  expect(storage.getItem('kinzo.uiLanguage')).toBe('ar');
});

test('picks the first language of the device that the app has', async () => {
  const { negotiateLocale, resolveUiLanguage } = await startLocales({ dev: true, languages: ['zh-Hans-CN'] });
  const cases: [string[], string | undefined][] = [
    [['fr-CA', 'en-US'], 'fr'],
    [['pt-PT'], 'pt-BR'],
    [['en-XA'], 'en'],
    [['EN_us'], 'en'],
    [['', ' de-AT '], 'de'],
    [['de-AT', 'fr'], 'de'],
    [['zh-Hans-CN'], undefined],
  ];
  for (const [wanted, code] of cases) expect([wanted, negotiateLocale(wanted)]).toEqual([wanted, code]);
  expect(resolveUiLanguage('')).toBe('en');
  expect(resolveUiLanguage('DE')).toBe('en');
  expect(resolveUiLanguage('de')).toBe('de');
});

test('a language changes texts and direction; one that fails to load changes nothing', async () => {
  const locales = await startLocales({ dev: true });
  const { applyUiLanguage, registerLocaleLoader, setLocale, subscribeLocale, t, page } = locales;
  const sent: string[] = [];
  subscribeLocale((code) => sent.push(code));
  registerLocaleLoader('ar', () => ({ [String(message('System default'))]: 'النظام' }));
  await applyUiLanguage('ar');
  expect([t('System default'), page.rightToLeft]).toEqual(['النظام', true]);

  vi.spyOn(console, 'warn').mockImplementation(() => {});
  registerLocaleLoader('de', () => {
    throw new Error('not here');
  });
  expect([setLocale('de'), setLocale('ar'), t('System default')]).toEqual(['ar', 'ar', 'النظام']);
  await applyUiLanguage('en');
  expect(page.rightToLeft).toBe(false);
  expect(sent).toEqual(['ar', 'en']);
});

test('the app starts in the language of the profile, else in the one last used on the device', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.spyOn(console, 'log').mockImplementation(() => {});
  const stored = { activeProfileId: 'p1', 'kinzo.uiLanguage': 'ar-XB', settings: '{"uiLanguage":"en-XA"}' };
  for (const [settings, code] of [
    ['{"uiLanguage":"en-XA"}', 'en-XA'],
    ['{"uiLanguage":""}', 'en'],
    ['{}', 'ar-XB'],
    ['no JSON', 'ar-XB'],
  ] as const) {
    const { getLocale } = await startLocales({
      dev: true,
      stored: { ...stored, settings_p1: settings },
    });
    const { bootLocale } = await import('./bootLocale');
    await bootLocale();
    expect([settings, getLocale()]).toEqual([settings, code]);
  }
});

test('a catalogue is fetched when it is chosen, and the later of two choices wins', async () => {
  const { applyUiLanguage, setLocale, t } = await startLocales({ dev: true });
  await import('./bootLocale');
  expect(setLocale('de')).toBe('en');
  await applyUiLanguage('de');
  expect(t('System default')).toBe('Systemstandard');
  await Promise.all([applyUiLanguage('en-XA'), applyUiLanguage('en')]);
  expect(t('System default')).toBe('System default');
});
