/** Removes "/manifest.json" at the end. A URL with a query stays unchanged, since `addonUrl` handles it. */
export const getAddonBaseUrl = (manifestUrl: string): string => manifestUrl.replace(/\/manifest\.json$/i, '');

/** Thrown for ids such as "..", which would lead to another path on the host. */
export class InvalidPathSegmentError extends Error {
  override name = 'InvalidPathSegmentError';
}

/** Half of a character, as at the end of a truncated text. `encodeURIComponent` throws on it. */
const LONE_SURROGATES = /\p{Surrogate}/gu;

export const safeEncodeURIComponent = (value: string): string =>
  encodeURIComponent(value.replace(LONE_SURROGATES, '\uFFFD'));

/** Escapes a path segment. Colons and commas stay, since add-ons expect them in ids. */
export function encodePathSegment(value: string): string {
  if (value === '.' || value === '..') throw new InvalidPathSegmentError('Not a step of an address');
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they would be dropped from the address
  return value.replace(/[\s/\\?#%\u0000-\u001F\u007F]|\p{Surrogate}/gu, safeEncodeURIComponent);
}

/**
 * A URL below an add-on's base: `addonUrl(base, 'meta/movie/tt1.json')`. If the manifest's URL has a query, the query
 * is appended to the new path.
 */
export function addonUrl(baseUrl: string, path: string): string {
  const [, address = '', query = ''] = /^([^?#]*)(\?[^#]*)?/.exec(baseUrl) ?? [];
  return `${getAddonBaseUrl(address)}/${path}${query}`;
}

/** For logs: the path is left out, since it may contain the user's API key. */
export function compactAddonUrl(url: string): string {
  try {
    const { origin, pathname } = new URL(url);
    return pathname === '/' ? origin : `${origin}/...`;
  } catch {
    return 'configured addon';
  }
}
