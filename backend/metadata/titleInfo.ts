/*
 * Turns titles of the library into the shapes that the metadata routes send. The functions are
 * pure: they take a title, and where needed the whole library or the current time, and return new
 * objects without changing the library. `regular` and `dayOf` are shared, so that season 0 and
 * dates are treated alike where they are used. Several results rely on a title's episodes being
 * listed in the order of their release.
 */
import type { KnownTitle, KnownTitles } from './titles';

/**
 * Cuts an ISO time to its day without converting time zones: "2024-05-01T20:00:00Z" becomes
 * "2024-05-01". A missing time gives null, which stays visible in JSON where undefined would
 * vanish.
 */
const dayOf = (time: string | undefined) => time?.slice(0, 10) ?? null;

/**
 * Season 0 holds specials, which would distort counts, the last and next episode, and the
 * continuous numbering in `episodeMap`.
 */
const regular = (title: KnownTitle) => title.episodes.filter(({ season }) => season > 0);

/** A title as catalogues list it. */
export const preview = (title: KnownTitle) => ({
  id: title.id,
  imdb_id: title.id,
  type: title.type,
  name: title.name,
  poster: title.poster,
  background: title.background,
  logo: title.logo,
  description: title.description,
  year: title.year,
  releaseInfo: title.releaseInfo,
  genres: title.genres,
  imdbRating: title.rating.toFixed(1),
});

export const art = (title: KnownTitle) => ({
  logo: title.logo,
  backdrop: title.background,
  backdropHasTitle: false,
  year: title.year,
});

/**
 * `backdropPath` has to begin with a slash, since none is added between it and the size.
 */
export const enrichment = (title: KnownTitle, { tmdbImageBase }: KnownTitles) => ({
  logo: title.logo,
  backdrop: `${tmdbImageBase}/t/p/original${title.backdropPath}`,
  tmdb: { value: title.rating },
});

/**
 * A cast member without an entry in `people` is still listed; `profileUrl` is then undefined and
 * drops out of the JSON.
 */
export const castOf = (title: KnownTitle, { people }: KnownTitles) =>
  title.cast.map(({ personId, name, character }) => ({
    id: personId,
    name,
    character,
    profileUrl: people.find(({ id }) => id === personId)?.profileUrl,
  }));

export function personPage(personId: number, { people, titles }: KnownTitles) {
  const person = people.find(({ id }) => id === personId);
  if (!person) return undefined;
  const { name } = person;
  // Cast members are matched by ID, but directors, writers and creators by name, because those
  // lists hold nothing else. A title appears once even if the person has several roles in it.
  // `filter` returns a new array, so the sorting below, newest first, doesn't reorder the shared
  // library.
  const credits = titles.filter(
    (title) =>
      title.cast.some((member) => member.personId === personId) ||
      [...title.directors, ...title.writers, ...title.creators].includes(name),
  );
  return {
    ...person,
    deathday: null,
    credits: credits
      .sort((a, b) => b.year - a.year)
      .map(({ id, type, name: title, poster, year, rating }) => ({
        imdbId: id,
        type,
        title,
        poster,
        year,
        rating: { value: rating },
      })),
  };
}

export function detailsExtra(title: KnownTitle, { studios }: KnownTitles, now: number) {
  const episodes = regular(title);
  // An episode released at this very moment counts as out. With release times 1, 5 and 9 and `now`
  // at 5, the last aired is the second and the next is the third. Both picks go by position, so
  // the list must be in order of release.
  const out = episodes.filter(({ released }) => Date.parse(released) <= now);
  const next = episodes.find(({ released }) => Date.parse(released) > now);
  const isSeries = title.type === 'series';
  // `title.studio` serves both kinds of title: it is reported as the network of a series and as
  // the studio of a film, with the other list left empty. The logos follow the same split, and a
  // studio missing from `studios` just yields none.
  const makers = studios.filter(({ name }) => name === title.studio);
  return {
    tmdbId: title.tmdbId,
    certification: title.certification,
    tagline: title.tagline,
    status: title.status,
    running: title.status === 'Returning Series',
    firstAired: dayOf(title.released),
    lastAired: isSeries ? dayOf(out.at(-1)?.released) : null,
    nextEpisode: next ? { season: next.season, episode: next.episode, airDate: dayOf(next.released) } : null,
    networks: isSeries ? [title.studio] : [],
    studios: isSeries ? [] : [title.studio],
    creators: title.creators,
    countries: title.countries,
    languages: title.languages,
    runtime: title.runtime,
    counts: {
      seasons: isSeries ? new Set(episodes.map(({ season }) => season)).size : null,
      episodes: isSeries ? episodes.length : null,
    },
    budget: title.budget,
    revenue: title.revenue,
    trailers: title.trailers,
    networkLogos: isSeries ? makers : [],
    studioLogos: isSeries ? [] : makers,
  };
}

export function episodeRatings(title: KnownTitle) {
  // A Map keeps the order of insertion, so seasons come out in the order in which their first
  // episodes are listed.
  const seasons = new Map<number, object[]>();
  for (const { season, episode, name, rating, votes, released } of regular(title)) {
    const episodes = seasons.get(season) ?? [];
    // Without votes the rating is sent as null, so that a placeholder number isn't shown as a real
    // score.
    episodes.push({ episode, name, rating: votes ? rating : null, votes, airDate: dayOf(released) });
    seasons.set(season, episodes);
  }
  return { seasons: [...seasons].map(([season, episodes]) => ({ season, episodes })) };
}

/**
 * Doesn't use `regular`, so season 0 can be requested too. Ratings are passed on even without
 * votes, unlike in `episodeRatings`. An unknown title or season gives an empty list.
 */
export const seasonInfo = (title: KnownTitle | undefined, wanted: number) => ({
  episodes: (title?.episodes ?? [])
    .filter(({ season }) => season === wanted)
    .map(({ episode, rating, votes, runtime, released, name }) => ({
      episode_number: episode,
      name,
      vote_average: rating,
      vote_count: votes,
      runtime,
      air_date: dayOf(released),
    })),
});

/** Maps an anime catalogue's continuous episode numbers to IMDb's seasons and episodes. */
export const episodeMap = (title: KnownTitle) => ({
  status: 'mapped',
  imdbId: title.id,
  episodes: regular(title).map(({ season, episode }, index) => [index + 1, season, episode]),
  simklId: title.tmdbId,
});
