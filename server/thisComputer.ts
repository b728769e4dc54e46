const LOOPBACK = /^(127\.0\.0\.1|localhost|\[::1\])(:\d+)?$/;

/**
 * Any web page that is open on this computer could send requests here, by address or under a name of its own that resolves
 * to loopback. Only the pages that this computer itself serves may, and whoever is no page at all.
 */
export function isFromThisComputer(headers: { host?: string | undefined; origin?: string | undefined }): boolean {
  const { host, origin } = headers;
  if (host !== undefined && !LOOPBACK.test(host)) return false;
  return origin === undefined || LOOPBACK.test(origin.replace(/^https?:\/\//, ''));
}
