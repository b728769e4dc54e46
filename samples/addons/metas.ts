import { pictureAddresses, stillAddress } from '../addresses';
import type { Title } from '../library/library';

/** The short form of a title, as catalogues list it. */
export function preview(title: Title, origin: string) {
  return {
    id: title.id,
    imdb_id: title.id,
    type: title.type,
    name: title.name,
    ...pictureAddresses(origin, title.id),
    posterShape: 'poster',
    description: title.description,
    releaseInfo: title.releaseInfo,
    year: title.releaseInfo,
    released: title.released,
    runtime: `${title.runtime} min`,
    imdbRating: title.rating.toFixed(1),
    genres: title.genres,
    genre: title.genres,
    cast: title.cast.map((member) => member.name),
    director: title.directors,
    writer: title.writers,
  };
}

export function fullMeta(title: Title, origin: string) {
  const trailer = `kz-${title.id.slice(2)}-1`;
  return {
    ...preview(title, origin),
    moviedb_id: title.tmdbId,
    country: title.countries.join(', '),
    language: title.languages.join(', '),
    status: title.type === 'series' ? (title.status === 'Ended' ? 'Ended' : 'Continuing') : undefined,
    trailers: [{ source: trailer, type: 'Trailer' }],
    links: [
      ...title.genres.map((genre) => ({ name: genre, category: 'Genres', url: `stremio:///discover?genre=${genre}` })),
      ...title.cast.map(({ name }) => ({ name, category: 'Cast', url: `stremio:///search?search=${name}` })),
    ],
    behaviorHints: {
      defaultVideoId: title.type === 'movie' ? title.id : null,
      hasScheduledVideos: title.status === 'Returning Series',
    },
    videos: title.episodes.map((episode) => ({
      id: `${title.id}:${episode.season}:${episode.episode}`,
      season: episode.season,
      episode: episode.episode,
      number: episode.episode,
      name: episode.name,
      title: episode.name,
      overview: episode.overview,
      description: episode.overview,
      released: episode.released,
      firstAired: episode.released,
      rating: episode.rating ? episode.rating.toFixed(1) : '0',
      thumbnail: stillAddress(origin, title, episode.still),
    })),
  };
}

/** A series as an anime catalogue has it: under its own ID, with continuous episode numbers and no IMDb ID. */
export function animeMeta(title: Title, origin: string) {
  const id = `kitsu:${title.kitsuId}`;
  const { imdb_id: _, videos, links: __, ...meta } = fullMeta(title, origin);
  return {
    ...meta,
    id,
    poster: `${origin}/kitsu/anime/poster_images/${title.kitsuId}/medium.jpg`,
    videos: videos
      .filter((video) => video.season > 0)
      .map((video, index) => ({
        ...video,
        id: `${id}:${index + 1}`,
        season: 1,
        episode: index + 1,
        number: index + 1,
      })),
  };
}

const PAGE = 20;

/** A page of a catalogue, with cache hints for the app. */
export function catalogPage(items: object[], extra: URLSearchParams) {
  const skip = Number(extra.get('skip')) || 0;
  return { metas: items.slice(skip, skip + PAGE), cacheMaxAge: 600, staleRevalidate: 3600, staleError: 86400 };
}

export function matchesSearch(title: Title, search: string): boolean {
  const words = (text: string) =>
    text
      .toLowerCase()
      .normalize('NFKD')
      .replace(/[^a-z0-9 ]+/g, '');
  const wanted = words(search).split(' ').filter(Boolean);
  const text = words([title.name, ...title.cast.map((member) => member.name), ...title.directors].join(' '));
  return wanted.length > 0 && wanted.every((word) => text.includes(word));
}
