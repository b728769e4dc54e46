import { readAfterReload, saveForReload } from './storage/tabStore';

const SHARED_PATHS = /^\/(party|add)\/[^/]+\/?$/i;

const RELOAD_KEY = 'kinzo.reloadLink';

let link = readAfterReload(RELOAD_KEY);
if (typeof location !== 'undefined' && SHARED_PATHS.test(location.pathname)) {
  link = `kinzo:/${location.pathname}`;
  // A reload must not open the link again.
  history.replaceState(history.state, '', '/');
}

/**
 * Returns the link that opened this page, in the app's own format, such as "kinzo://party/ABC123". Later calls return
 * null, since every other link opens a new page.
 */
export function takeLaunchLink(): string | null {
  const taken = link;
  link = null;
  return taken;
}

/** Sets the link that this page opens after a reload, or none. */
export function setReloadLink(next: string | null): void {
  saveForReload(RELOAD_KEY, next);
}

export const hasReloadLink = (): boolean => readAfterReload(RELOAD_KEY) !== null;

/** The origin of this page. Links that begin with it open the app. */
export const pageOrigin = (): string => (typeof location === 'undefined' ? 'http://localhost' : location.origin);
