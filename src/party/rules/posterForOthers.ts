import { percentDecoded } from '#/addons/streams/infoHash';
import { getPosterUrl } from '#/cards/artwork/imageAddresses';

interface Pictured {
  imdbId: string;
  poster?: string | undefined;
}

/** Shorter ones are names such as "films", and no keys. */
const SHORTEST_KEY = 8;

/**
 * All in an address that may be its user's key: the login, and whatever follows the host. An add-on may write its
 * settings in a picture's address with other escapes than its link has.
 */
function possibleKeys(address: string): string[] {
  if (!URL.canParse(address)) return [];
  const { username, password, pathname, search } = new URL(address);
  const parts = [username, password, ...`${pathname}${search}`.split(/[/?&]/)];
  return parts
    .map((part) => percentDecoded(part) ?? part)
    .filter((part) => part.length >= SHORTEST_KEY && !/^manifest\.json$/i.test(part));
}

/**
 * The poster that friends and a party may be told of. An add-on that serves its own pictures has the user's key in their
 * addresses, as in its link, and everybody who loads such a picture reads it: the public poster takes its place, if there
 * is one.
 */
export function posterForOthers({ imdbId, poster }: Pictured, addonLinks: readonly string[]): string | undefined {
  const keys = new Set(addonLinks.flatMap(possibleKeys));
  return poster && possibleKeys(poster).some((part) => keys.has(part)) ? getPosterUrl({ imdbId }) : poster;
}
