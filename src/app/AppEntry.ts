// Each of these changes what every later module finds when it loads: the typeface of texts, the style sheets of
// tablets, the language. So the app itself is imported only when they have run, whatever a bundler makes of the order.
import '#/ui/layout/GlobalTextDefaults';
import '#/ui/layout/tabletUiScale';
import { keptAccounts } from '#/core/session/keptAccounts';
import { bootLocale } from '#/i18n/bootLocale';

await Promise.all([bootLocale(), keptAccounts.takeUp()]);
const { startApp } = await import('./startApp');
startApp();
