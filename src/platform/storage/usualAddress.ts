import { takeLaunchLink } from '../launchLink';

const TIMEOUT_MS = 5000;

/**
 * Browsers store data separately for "localhost" and for "127.0.0.1", the address that Kinzo prints. Moves the page to
 * "127.0.0.1" if nothing is stored at "localhost". Rejects if Kinzo can't be reached there.
 */
export async function leaveEmptyLocalhost(): Promise<void> {
  if (location.hostname !== 'localhost' || (await indexedDB.databases()).length > 0) return;
  const usual = location.origin.replace('localhost', '127.0.0.1');
  // Only the companion allows this cross-origin request, so it rejects if another server has that address.
  await fetch(usual, { signal: AbortSignal.timeout(TIMEOUT_MS) });
  location.replace(usual + (takeLaunchLink()?.replace('kinzo:/', '') ?? ''));
  // The app must not start here, since it would store something.
  await new Promise(() => {});
}
