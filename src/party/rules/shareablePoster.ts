import { percentDecode } from '#/addons/streams/infoHash';
import { getPosterUrl, isPublicPoster } from '#/cards/artwork/imageAddresses';

interface Pictured {
  imdbId: string;
  poster?: string;
}

/** Minimum length of a URL part that may be the user's add-on key. Shorter parts are ordinary words such as "films". */
const MIN_KEY_LENGTH = 8;

/**
 * Returns all parts of a URL that may be the user's key: login, path and query. Decoded, since an add-on may escape the
 * key differently in image URLs than in its manifest URL.
 */
function possibleKeys(address: string): string[] {
  if (!URL.canParse(address)) return [];
  const { username, password, pathname, search } = new URL(address);
  const parts = [username, password, ...`${pathname}${search}`.split(/[/?&]/)];
  return parts
    .map((part) => percentDecode(part) ?? part)
    .filter((part) => part.length >= MIN_KEY_LENGTH && !/^manifest\.json$/i.test(part));
}

/**
 * Returns the poster to share with friends and party members: a public one, since the URL of any other may contain the
 * key of an add-on or a poster service. Without a public one, `poster` is shared if none of the user's add-on links
 * contains a part of its URL.
 */
export function shareablePoster({ imdbId, poster }: Pictured, addonLinks: readonly string[]): string | undefined {
  if (poster && isPublicPoster(poster)) return poster;
  const linkParts = addonLinks.flatMap(possibleKeys);
  const isKeyed = !!poster && possibleKeys(poster).some((key) => linkParts.some((part) => part.includes(key)));
  return getPosterUrl({ imdbId }) ?? (isKeyed ? undefined : poster);
}
