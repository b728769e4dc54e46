import { backendQueries } from '#/browse/backendQueries';
import { isImdbId } from '#/browse/home/hero/heroArt';
import { asRecord, numberOrNull, recordsIn, textOrNull } from '#/core/values/records';

interface EpisodeFacts {
  rating: number | null;
  votes: number;
  /** Minutes. */
  runtime: number | null;
  airDate: string | null;
}

/** By episode number. */
export type SeasonFacts = ReadonlyMap<number, EpisodeFacts>;

/**
 * Loads each season once per session. Returns null if TMDB lacks the series, or after a failure, which the next call
 * retries.
 */
export function createSeasonFactsLoader(queries: Pick<typeof backendQueries, 'findOnTmdb' | 'tmdbSeason'>) {
  const loads = new Map<string, Promise<SeasonFacts | null>>();

  async function findTmdbId(imdbId: string | null | undefined): Promise<number | null> {
    if (!isImdbId(imdbId)) return null;
    return numberOrNull(recordsIn(asRecord(await queries.findOnTmdb(imdbId)).tv_results)[0]?.id);
  }

  async function load(given: number | undefined, imdbId: string | null | undefined, season: number) {
    const tmdbId = given && given > 0 ? given : await findTmdbId(imdbId);
    if (tmdbId === null) return null;
    const info = new Map<number, EpisodeFacts>();
    for (const episode of recordsIn(asRecord(await queries.tmdbSeason(tmdbId, season)).episodes)) {
      if (typeof episode.episode_number !== 'number') continue;
      info.set(episode.episode_number, {
        rating: numberOrNull(episode.vote_average),
        votes: numberOrNull(episode.vote_count) ?? 0,
        runtime: numberOrNull(episode.runtime),
        airDate: textOrNull(episode.air_date),
      });
    }
    return info;
  }

  return (tmdbId: number | undefined, imdbId: string | null | undefined, season: number) => {
    // Some add-ons use 0 for a missing id. Those series must not share a key.
    const key = `${tmdbId && tmdbId > 0 ? tmdbId : imdbId}:${season}`;
    const shared =
      loads.get(key) ??
      load(tmdbId, imdbId, season).catch(() => {
        loads.delete(key);
        return null;
      });
    loads.set(key, shared);
    return shared;
  };
}

export const fetchSeasonFacts = createSeasonFactsLoader(backendQueries);
