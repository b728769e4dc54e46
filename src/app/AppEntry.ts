// The first two modules, and the language that is set further down, affect what later modules do when they load. So the
// app itself is imported dynamically, which guarantees the order in every bundler.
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
