const ACCOUNT_PATHS = [
  '/user',
  '/sync',
  '/profiles',
  '/watchparty',
  '/friends',
  '/insights',
  '/grants',
  '/simkl',
  '/pindle',
  '/auth/verify-email',
  '/auth/resend-verification',
  '/auth/logout-all',
  '/auth/account',
  '/metadata/resolve-imdb',
  '/media-servers/signin-requests',
];
/** The trackers' websites call these without a session. */
const OPEN_PATHS = ['/simkl/callback', '/pindle/callback'];

/** Open to guests, but signed-in users get a response of their own. */
const PERSONAL_PATHS = ['/share/party'];

/** The path of a URL, without scheme, host and query, and with single slashes. */
export function pathOf(url: string | null | undefined): string {
  const path = (url ?? '').replace(/^[a-z][a-z\d+.-]*:\/\/[^/]*/i, '').replace(/[?#].*$/s, '');
  return `/${path}`.replace(/\/{2,}/g, '/');
}

const isUnder = (path: string) => (entry: string) => path === entry || path.startsWith(`${entry}/`);

export function requiresAccountAuth(url: string | null | undefined): boolean {
  const path = pathOf(url);
  return !OPEN_PATHS.some(isUnder(path)) && ACCOUNT_PATHS.some(isUnder(path));
}

type UnauthenticatedCallDecision = 'send' | 'restore-then-send' | 'reject';

export function unauthenticatedCallDecision(
  url: string | null | undefined,
  hasAccessToken: boolean,
  canRestoreSession: boolean,
): UnauthenticatedCallDecision {
  const needsAccount = requiresAccountAuth(url);
  if (hasAccessToken || !(needsAccount || PERSONAL_PATHS.some(isUnder(pathOf(url))))) return 'send';
  if (canRestoreSession) return 'restore-then-send';
  return needsAccount ? 'reject' : 'send';
}
