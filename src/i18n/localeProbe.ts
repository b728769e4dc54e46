import { fetchCatalog } from './loaders';
import { getLocale } from './localeState';
import { ALL_LOCALES } from './locales';
import { t } from './messages';
import { setLocale } from './setLocale';

const PROBED = ['en', 'en-XA', 'ar-XB'];
const INSTANT = Date.UTC(2026, 0, 15, 18, 30);

/** Logs the device's language support, to find out why a text looks wrong. */
export async function probeLocales(): Promise<void> {
  await Promise.all(PROBED.map(fetchCatalog));
  const boot = getLocale();
  try {
    const arabic = new Intl.PluralRules('ar');
    const planned = ALL_LOCALES.filter(({ status }) => status === 'planned').map(({ code }) => code);
    const format = { dateStyle: 'long', timeStyle: 'short', timeZone: 'UTC' } as const;
    const minutes = (count: number) =>
      t('{minutesCount, plural, one {{minutes} minute} other {{minutes} minutes}}', {
        minutes: String(count),
        minutesCount: count,
      });
    const info = {
      pluralRules: typeof Intl.PluralRules,
      dates: typeof Intl.DateTimeFormat,
      numbers: typeof Intl.NumberFormat,
      arabicPlurals: [0, 1, 2, 3, 11, 100].map((count) => arabic.select(count)),
      times: Object.fromEntries(planned.map((code) => [code, new Intl.DateTimeFormat(code, format).format(INSTANT)])),
      minutes: Object.fromEntries(
        PROBED.map((code) => [code, { spoken: setLocale(code), texts: [1, 2, 5].map(minutes) }]),
      ),
    };
    console.log(`[i18n-probe] ${JSON.stringify(info)}`);
  } catch (error) {
    console.log('[i18n-probe] failed', error);
  } finally {
    setLocale(boot);
  }
}
