// Each of these changes what every later module finds when it loads: the typeface of texts, the style sheets of
// tablets, the language. So the app itself is imported only when they have run, whatever a bundler makes of the order.
import '#/ui/layout/GlobalTextDefaults';
import '#/ui/layout/tabletUiScale';
import { storagePrefix } from '#/core/backendStorage';
import { API_BASE_URL } from '#/core/constants';
import { prepareBackendStorage } from '#/core/session/prepareBackendStorage';
import { bootLocale } from '#/i18n/bootLocale';
import { secureStore } from '#/platform/storage/secureStore';
import { keyValueStore } from '#/platform/storage/store';

await prepareBackendStorage(keyValueStore, secureStore, API_BASE_URL, storagePrefix(API_BASE_URL));
await bootLocale();
const { startApp } = await import('./startApp');
startApp();
