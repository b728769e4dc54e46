export const LOOPBACK_HOST = /^(127\.0\.0\.1|localhost|\[::1\])(:\d+)?$/;

/**
 * Whether a request comes from a page that this computer serves, or from a program other than a browser. Any other web
 * page open on this computer could send requests here too, by address or by a domain that resolves to loopback.
 */
export function isFromThisComputer(headers: { host?: string; origin?: string }): boolean {
  const { host, origin } = headers;
  if (host !== undefined && !LOOPBACK_HOST.test(host)) return false;
  return origin === undefined || LOOPBACK_HOST.test(origin.replace(/^https?:\/\//, ''));
}
