const SHARED_PATHS = /^\/(party|add)\/[^/]+\/?$/i;

let link: string | null = null;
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

/** The origin of this page. Links that begin with it open the app. */
export const pageOrigin = (): string => (typeof location === 'undefined' ? 'http://localhost' : location.origin);
