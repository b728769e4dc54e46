import { isRecord } from '#/core/values/records';
import type { ApiResponse } from './requestClient';
import { isWebPage } from './webPage';

/** The backend marks its own answers; one without the mark was made by something in front of it. */
export const hasAccountMark = (headers: Readonly<Record<string, string>>): boolean =>
  headers['x-dns-prefetch-control'] !== undefined;

/** What is missing in an answer is unknown, not false, empty or gone: whoever asked hears of a failure. */
export function requireField(isThere: boolean, what: string): asserts isThere {
  if (!isThere) throw new Error(`The account answered without ${what}`);
}

/** What a network or a proxy says in the place of the side that was asked: that one may not pass, or not yet. */
const PROXY_REFUSALS: readonly number[] = [401, 403, 407, 511];
/** Too large, or too many: whatever stands before the backend says that of the request itself, and no login page does. */
const LIMITS: readonly number[] = [413, 414, 429, 431];

/**
 * Whether the account backend said this itself. A network that wants a login, or a company's proxy, gives its own page to
 * every request, mostly as a success, and some speak JSON. An account whose mark got lost on the way is known by the form
 * of its answers. Its own page is that for an address which its version does not know.
 *
 * An error of the edge in front of the backend counts as an answer: it is tried again and reported as what it is.
 */
export function isBackendResponse({ status, headers, data }: ApiResponse, wantsText: boolean): boolean {
  if (LIMITS.includes(status) || status >= 500) return !PROXY_REFUSALS.includes(status);
  const isMarked = hasAccountMark(headers);
  const isPage = wantsText ? isWebPage({ headers }) : typeof data !== 'object' && data !== '';
  if (isPage) return isMarked && status >= 300 && !PROXY_REFUSALS.includes(status);
  if (isMarked || wantsText) return true;
  const hasItsForm = isRecord(data) && ('success' in data || 'data' in data || 'messageKey' in data);
  return hasItsForm && (status >= 300 || data.success !== false);
}
