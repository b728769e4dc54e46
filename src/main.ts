// Imported first: takes a shared link out of the page's URL, before other modules push history entries.
import './platform/launchLink';
import { openStore } from './platform/storage/store';

// Modules of the app read the store while they load, so it must be open before the first of them.
const store = openStore();
await import('./app/libraries');
await store;
await import('./app/AppEntry');
