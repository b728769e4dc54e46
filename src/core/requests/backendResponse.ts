import { isRecord } from '#/core/values/records';
import type { ApiResponse } from './requestClient';
import { isWebPage } from './webPage';

/** The backend sets this header on all its responses. Proxies don't. */
export const hasBackendHeader = (headers: Readonly<Record<string, string>>): boolean =>
  headers['x-dns-prefetch-control'] !== undefined;

/** Throws if a response lacks a field, since a missing value mustn't be taken for false, empty or deleted. */
export function requireField(isThere: boolean, what: string): asserts isThere {
  if (!isThere) throw new Error(`The account answered without ${what}`);
}

/** Statuses with which proxies and captive portals refuse a request. */
const PROXY_REFUSALS: readonly number[] = [401, 403, 407, 511];
/** Statuses for exceeded limits. A proxy in front of the backend may send them, but a captive portal doesn't. */
const LIMITS: readonly number[] = [413, 414, 429, 431];

/** Whether a response body has one of the fields that the backend's JSON has. */
export const hasBackendForm = (data: unknown): data is Readonly<Record<string, unknown>> =>
  isRecord(data) && ('success' in data || 'data' in data || 'messageKey' in data);

/**
 * Whether a response comes from the backend, not from a captive portal or a company proxy. Those answer every request
 * with a web page or JSON of their own, mostly with a success status.
 * - A web page counts if it has the backend's header and an error status, but none of `PROXY_REFUSALS`.
 * - JSON counts if it has that header. Proxies may remove it, so JSON with the backend's fields counts too, unless it
 *   reports a failure with a success status.
 * - Errors of the gateway in front of the backend count too, so that they are retried and reported with their status.
 */
export function isBackendResponse({ status, headers, data }: ApiResponse, wantsText: boolean): boolean {
  if (LIMITS.includes(status) || status >= 500) return !PROXY_REFUSALS.includes(status);
  const isMarked = hasBackendHeader(headers);
  const isPage = wantsText ? isWebPage({ headers }) : typeof data !== 'object' && data !== '';
  if (isPage) return isMarked && status >= 300 && !PROXY_REFUSALS.includes(status);
  if (isMarked || wantsText) return true;
  return hasBackendForm(data) && (status >= 300 || data.success !== false);
}
