import { backendReads } from '#/browse/backendReads';
import { createSingleFlight } from '#/core/caching';
import { type EpisodeRatings, episodeRatingsOutcome } from './episodeRatings';

/** Remembers every proper answer for the run, also an empty one. Never fails. */
export function createEpisodeRatingsLoader(fetch: (imdbId: string) => Promise<{ status: number; data: unknown }>) {
  const answers = new Map<string, EpisodeRatings | null>();
  const share = createSingleFlight<EpisodeRatings | null>();

  return async (imdbId: string): Promise<EpisodeRatings | null> => {
    const kept = answers.get(imdbId);
    if (kept !== undefined) return kept;
    return share(imdbId, async () => {
      const answer = await fetch(imdbId).catch(() => null);
      if (answer?.status !== 200) {
        console.warn(`[episode-ratings] could not fetch ${imdbId}: ${answer ? `http_${answer.status}` : 'network'}`);
        return null;
      }
      const ratings = episodeRatingsOutcome(answer.status, answer.data);
      answers.set(imdbId, ratings);
      return ratings;
    });
  };
}

export const loadEpisodeRatings = createEpisodeRatingsLoader(backendReads.episodeRatings);
