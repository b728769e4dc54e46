/** The add-on's own address. A link that carries a query stays whole here; `addonAddress` knows where the query goes. */
export const getAddonBaseUrl = (manifestUrl: string): string => manifestUrl.replace(/\/manifest\.json$/i, '');

/** What an add-on can't be asked for: the address would lead elsewhere on its host. */
export class UnaddressableError extends Error {
  override name = 'UnaddressableError';
}

/** Half a character, as a text cut in the wrong place has at its end. */
const LONE_SURROGATES = /\p{Surrogate}/gu;

export const uriComponent = (value: string): string => encodeURIComponent(value.replace(LONE_SURROGATES, '\uFFFD'));

/**
 * One step of a path. Ids go as add-ons write them, with their colons and commas; only what would end the step or start
 * another one is escaped.
 */
export function pathStep(value: string): string {
  if (value === '.' || value === '..') throw new UnaddressableError('Not a step of an address');
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they would be dropped from the address
  return value.replace(/[\s/\\?#%\u0000-\u001F\u007F]|\p{Surrogate}/gu, uriComponent);
}

/**
 * An address below an add-on's base: `addonAddress(base, 'meta/movie/tt1.json')`. For an add-on whose manifest link
 * carries a query, the path goes in the place of "/manifest.json" and the query behind it.
 */
export function addonAddress(baseUrl: string, path: string): string {
  const [, address = '', query = ''] = /^([^?#]*)(\?[^#]*)?/.exec(baseUrl) ?? [];
  return `${getAddonBaseUrl(address)}/${path}${query}`;
}

/** An add-on as the log may name it: further parts of its address can hold the user's key. */
export function compactAddonUrl(url: string): string {
  try {
    const { origin, pathname } = new URL(url);
    return pathname === '/' ? origin : `${origin}/...`;
  } catch {
    return 'configured addon';
  }
}
