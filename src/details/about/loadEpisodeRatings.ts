/*
 * Loads a title's episode ratings through a cache in memory, with simultaneous calls for one id
 * sharing a request. A caller gets null both for a failure and for a response without ratings, but
 * only the latter is remembered.
 */
import { backendQueries } from '#/browse/backendQueries';
import { createSingleFlight } from '#/core/caching';
import { type EpisodeRatings, episodeRatingsOutcome } from './episodeRatings';

/** Caches every valid response until the app restarts, even an empty one. Never rejects. */
export function createEpisodeRatingsLoader(fetch: (imdbId: string) => Promise<{ status: number; data: unknown }>) {
  const results = new Map<string, EpisodeRatings | null>();
  const share = createSingleFlight<EpisodeRatings | null>();

  return async (imdbId: string): Promise<EpisodeRatings | null> => {
    const kept = results.get(imdbId);
    // Null is a cached answer too, so only undefined means that nothing is stored. A truthiness
    // test would request empty titles again each time.
    if (kept !== undefined) return kept;
    return share(imdbId, async () => {
      const response = await fetch(imdbId).catch(() => null);
      // Also true when the request was rejected and `response` is null. Returning before the `set`
      // lets the next call try again.
      if (response?.status !== 200) {
        console.warn(
          `[episode-ratings] could not fetch ${imdbId}: ${response ? `http_${response.status}` : 'network'}`,
        );
        return null;
      }
      const ratings = episodeRatingsOutcome(response.status, response.data);
      results.set(imdbId, ratings);
      return ratings;
    });
  };
}

export const loadEpisodeRatings = createEpisodeRatingsLoader(backendQueries.episodeRatings);
