/*
 * Converts a backend response of unknown shape into typed info about a title. detailsExtraOutcome
 * checks the HTTP status, then the envelope around the data, and only then reads the fields, so a
 * wrong field costs that field and not the whole response. Its result keeps a title without info
 * apart from a failed request, which matters to the loader that caches it. visibleTrailers later
 * narrows the parsed trailers to those a viewer may see.
 */
import { asRecord, isRecord, numberOrNull, recordsIn, textOrNull, textsIn } from '#/core/values/records';

export interface Trailer {
  /** YouTube video id. */
  key: string;
  name: string;
}

interface MakerLogo {
  name: string;
  /** A path on TMDB's image service. */
  logo: string;
}

/** The backend's info about a film or series. Dates are YYYY-MM-DD. */
export interface DetailsExtra {
  certification: string | null;
  /** TMDB's status text. */
  status: string | null;
  /** Whether a series is still on the air. */
  running: boolean;
  /** For a film, its release date. */
  firstAired: string | null;
  /**
   * Not checked for the date format when parsed. The formatters do that when they show it.
   */
  lastAired: string | null;
  nextEpisode: { season: number | null; episode: number | null; airDate: string | null } | null;
  networks: string[];
  studios: string[];
  creators: string[];
  countries: string[];
  languages: string[];
  /** Minutes. */
  runtime: number | null;
  counts: { seasons: number | null; episodes: number | null };
  /** In dollars, like `revenue`. */
  budget: number | null;
  revenue: number | null;
  trailers: Trailer[];
  networkLogos: MakerLogo[];
  studioLogos: MakerLogo[];
}

/**
 * `none` is a valid answer, which the loader caches. `failed` isn't cached, and its reason goes
 * into the log.
 */
export type DetailsExtraOutcome =
  | { kind: 'ok'; data: DetailsExtra }
  | { kind: 'none' }
  | { kind: 'failed'; reason: 'network' | `http_${number}` | 'bad_shape' };

/**
 * An entry without a text for both fields is skipped, and the others are kept.
 */
const logosIn = (value: unknown): MakerLogo[] =>
  recordsIn(value).flatMap(({ name, logo }) =>
    typeof name === 'string' && typeof logo === 'string' ? [{ name, logo }] : [],
  );

/** `status` is null without a response. */
export function detailsExtraOutcome(status: number | null, body: unknown): DetailsExtraOutcome {
  if (status === null) return { kind: 'failed', reason: 'network' };
  if (status !== 200) return { kind: 'failed', reason: `http_${status}` };
  const { success, data } = asRecord(body);
  // Must come before the shape check, which would report null data as `bad_shape`.
  if (success === true && data === null) return { kind: 'none' };
  // A numeric `tmdbId` is required as proof of the right shape, but isn't passed on.
  if (success !== true || !isRecord(data) || typeof data.tmdbId !== 'number') {
    return { kind: 'failed', reason: 'bad_shape' };
  }
  const next = data.nextEpisode;
  const counts = asRecord(data.counts);
  // `running` needs exactly true, so 1 or "true" counts as not running. A trailer without a key is
  // dropped, while one without a name is kept with an empty name.
  return {
    kind: 'ok',
    data: {
      certification: textOrNull(data.certification),
      status: textOrNull(data.status),
      running: data.running === true,
      firstAired: textOrNull(data.firstAired),
      lastAired: textOrNull(data.lastAired),
      nextEpisode: isRecord(next)
        ? { season: numberOrNull(next.season), episode: numberOrNull(next.episode), airDate: textOrNull(next.airDate) }
        : null,
      networks: textsIn(data.networks),
      studios: textsIn(data.studios),
      creators: textsIn(data.creators),
      countries: textsIn(data.countries),
      languages: textsIn(data.languages),
      runtime: numberOrNull(data.runtime),
      counts: { seasons: numberOrNull(counts.seasons), episodes: numberOrNull(counts.episodes) },
      budget: numberOrNull(data.budget),
      revenue: numberOrNull(data.revenue),
      trailers: recordsIn(data.trailers).flatMap(({ key, name }) =>
        typeof key === 'string' ? [{ key, name: textOrNull(name) ?? '' }] : [],
      ),
      networkLogos: logosIn(data.networkLogos),
      studioLogos: logosIn(data.studioLogos),
    },
  };
}

/** Kids see no trailers, since a trailer may open YouTube. */
export function visibleTrailers(
  trailers: readonly Trailer[],
  isKid: boolean,
  refusedKeys: readonly string[],
): Trailer[] {
  // Filtering by key keeps the order of the remaining trailers and leaves the given array
  // unchanged.
  return isKid ? [] : trailers.filter(({ key }) => !refusedKeys.includes(key));
}
