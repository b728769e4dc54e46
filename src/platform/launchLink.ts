import { keepForReload, keptForReload } from './storage/tabStore';

const SHARED_PATHS = /^\/(party|add)\/[^/]+\/?$/i;

const RELOAD_KEY = 'kinzo.reloadLink';

let link = keptForReload(RELOAD_KEY);
if (typeof location !== 'undefined' && SHARED_PATHS.test(location.pathname)) {
  link = `kinzo:/${location.pathname}`;
  // A reload must not bring the link back.
  history.replaceState(history.state, '', '/');
}

/**
 * The link that this page was opened with, in the app's own form, such as "kinzo://party/ABC123", told once.
 * There are no later ones: a link always opens a page of its own.
 */
export function takeLaunchLink(): string | null {
  const taken = link;
  link = null;
  return taken;
}

/** A reload of the page is to open this link, or none. */
export function setReloadLink(next: string | null): void {
  keepForReload(RELOAD_KEY, next);
}

export const hasReloadLink = (): boolean => keptForReload(RELOAD_KEY) !== null;

/** Where this page is served: links that begin with it open the app. */
export const pageOrigin = (): string => (typeof location === 'undefined' ? 'http://localhost' : location.origin);
