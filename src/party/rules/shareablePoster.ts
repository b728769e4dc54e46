import { getPosterUrl, isPublicPoster } from '#/cards/artwork/imageAddresses';

interface Pictured {
  imdbId: string;
  poster?: string;
}

/**
 * Returns the poster to share with friends and party members, or undefined if the title has no public one. The URL of
 * any other poster may contain the user's key for an add-on or a poster service.
 */
export const shareablePoster = ({ imdbId, poster }: Pictured): string | undefined =>
  poster && isPublicPoster(poster) ? poster : getPosterUrl({ imdbId });
