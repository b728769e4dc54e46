import { CINEMETA_RESOURCES } from '../addresses';
import { libraryAt, newestYear, seededNumber, type Title } from '../library/library';
import { catalogPage, fullMeta, matchesSearch, preview } from './metas';
import type { Addon } from './protocol';
import { PLAIN_RELEASES, streamsOf } from './releases';

const GENRES =
  'Action,Adventure,Animation,Biography,Comedy,Crime,Documentary,Drama,Family,Fantasy,History,Horror,Mystery,Romance,Sci-Fi,Sport,Thriller,War,Western'.split(
    ',',
  );
const TYPES = {
  movie: { genres: GENRES, firstYear: 1920 },
  series: { genres: [...GENRES, 'Reality-TV', 'Talk-Show', 'Game-Show'], firstYear: 1960 },
};

const byRating = (a: Title, b: Title) => b.rating - a.rating;
const byInterest = (a: Title, b: Title) =>
  seededNumber(`${b.name}!`, 100) + b.year * 9 - seededNumber(`${a.name}!`, 100) - a.year * 9;

function isFrom(title: Title, year: string): boolean {
  if (title.type === 'movie') return String(title.year) === year;
  return title.episodes.some((episode) => episode.released.startsWith(year));
}

function catalogs() {
  const lastYear = newestYear(Date.now());
  return Object.entries(TYPES).flatMap(([type, { genres, firstYear }]) => {
    const years = Array.from({ length: lastYear - firstYear + 1 }, (_, index) => String(lastYear - index));
    const genre = { name: 'genre', options: genres };
    return [
      { type, id: 'top', name: 'Popular', extra: [genre, { name: 'search' }, { name: 'skip' }] },
      { type, id: 'year', name: 'New', extra: [{ name: 'genre', options: years, isRequired: true }, { name: 'skip' }] },
      { type, id: 'imdbRating', name: 'Featured', extra: [genre, { name: 'skip' }] },
    ].map((catalog) => ({
      ...catalog,
      extraSupported: catalog.extra.map((extra) => extra.name),
      extraRequired: catalog.id === 'year' ? ['genre'] : [],
    }));
  });
}

/** Titles in the order of the "Popular" catalogue. */
export function popularTitles(type: Title['type']): Title[] {
  return libraryAt(Date.now())
    .filter((title) => title.type === type)
    .sort(byInterest);
}

/**
 * Simulates the public metadata add-on, with the same catalogues. It also has streams, so that something plays before
 * the user installs other add-ons.
 */
export const cinemeta: Addon = {
  manifest: (origin) => ({
    id: 'com.linvo.cinemeta',
    version: '3.0.0',
    name: 'Cinemeta',
    description: 'Metadata and discovery provider for movies and series.',
    logo: `${origin}/logos/cinemeta.svg`,
    resources: CINEMETA_RESOURCES,
    types: ['movie', 'series'],
    idPrefixes: ['tt'],
    catalogs: catalogs(),
  }),
  catalog({ type, id, extra, origin }) {
    if (!catalogs().some((catalog) => catalog.type === type && catalog.id === id)) return null;
    const genre = extra.get('genre');
    const search = extra.get('search');
    const titles = libraryAt(Date.now())
      .filter((title) => title.type === type)
      .filter((title) => !genre || (id === 'year' ? isFrom(title, genre) : title.genres.includes(genre)))
      .filter((title) => !search || matchesSearch(title, search))
      .sort(id === 'imdbRating' ? byRating : byInterest);
    return catalogPage(
      titles.map((title) => preview(title, origin)),
      extra,
    );
  },
  meta({ type, id, origin }) {
    const title = libraryAt(Date.now()).find((candidate) => candidate.id === id && candidate.type === type);
    return title ? { meta: fullMeta(title, origin), cacheMaxAge: 300, staleRevalidate: 3600, staleError: 86400 } : null;
  },
  stream: ({ id, origin }) => ({ streams: streamsOf(PLAIN_RELEASES, id, 'Sample', origin) }),
};
