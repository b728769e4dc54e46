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
/** The trackers' own pages call these back before anyone is known. */
const OPEN_PATHS = ['/simkl/callback', '/pindle/callback'];

/** Guests may ask these too. Whoever is signed in gets an answer of their own. */
const PERSONAL_PATHS = ['/share/party'];

/** The path of an address: no scheme and host, no query, one slash at a time. */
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
