// Imported first: takes a shared link out of the page's URL, before other modules push history entries.
import './platform/launchLink';
import { openStore } from './platform/storage/store';
import { showNotice } from './platform/storage/tabLock';
import { leaveEmptyLocalhost } from './platform/storage/usualAddress';

/** Chrome has all of these since version 120, Firefox since 132 and Safari since 17.4. */
const isBrowserNewEnough =
  'canParse' in URL && 'any' in AbortSignal && 'requestVideoFrameCallback' in HTMLVideoElement.prototype;

/** A top-level `await` would be a syntax error in browsers from before 2021, which would then show an empty page. */
async function start(): Promise<void> {
  await leaveEmptyLocalhost().catch(() => {});
  // Modules of the app read the store while they load, so it must be open before the first of them.
  const store = openStore();
  await import('./app/libraries');
  await store;
  await import('./app/AppEntry');
}

if (isBrowserNewEnough) void start();
else showNotice('Kinzo needs a newer browser: Chrome 120, Firefox 132, Safari 17.4, or any later version.');
