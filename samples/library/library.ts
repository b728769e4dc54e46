import { films } from './films';
import { people, personNamed } from './people';
import { type SeriesInfo, series } from './series';

const DAY = 86_400_000;

interface CastMember {
  personId: number;
  name: string;
  character: string;
}

interface Episode {
  season: number;
  episode: number;
  name: string;
  overview: string;
  /** ISO time of the release, which may be in the future. */
  released: string;
  runtime: number;
  rating: number;
  votes: number;
  /** Index of the episode's picture among the stills of the series. */
  still: number;
}

export interface Title {
  id: string;
  tmdbId: number;
  kitsuId?: number;
  type: 'movie' | 'series';
  name: string;
  year: number;
  releaseInfo: string;
  released: string;
  /** In minutes, per episode for a series. */
  runtime: number;
  rating: number;
  votes: number;
  certification: string;
  genres: string[];
  tagline: string;
  description: string;
  directors: string[];
  writers: string[];
  creators: string[];
  cast: CastMember[];
  countries: string[];
  languages: string[];
  /** The network of a series, the studio of a film. */
  studio: string;
  status: 'Released' | 'Returning Series' | 'Ended';
  similar: string[];
  episodes: Episode[];
}

export const STILL_COUNT = 8;

const LIVE = [
  {
    id: 'kinzo-live:slow',
    name: 'Slow Television',
    description: 'Landscapes, all day and all night. Nothing happens, and it happens beautifully.',
    genres: ['Nature'],
  },
  {
    id: 'kinzo-live:test',
    name: 'Test Card',
    description: 'The test picture, with a running clock and a steady tone.',
    genres: ['Other'],
  },
];
export const channels = LIVE;

function list(text: string): string[] {
  return text.split(',').map((part) => part.trim());
}

function castOf(text: string): CastMember[] {
  return list(text).map((part) => {
    const [name, character] = part.split(' as ');
    return { personId: personNamed(name!).id, name: name!, character: character! };
  });
}

/** A pseudorandom number that is always the same for the same text. */
export function seededNumber(text: string, below: number): number {
  let hash = 2166136261;
  for (const character of text) hash = Math.imul(hash ^ character.codePointAt(0)!, 16777619);
  return (hash >>> 0) % below;
}

const OPENINGS = [
  '{a} finds a message that was meant for {b}',
  '{a} comes back a day too early',
  'An old map sends {a} down the wrong road',
  '{b} keeps a promise, and {a} pays for it',
  'Nobody believes {a} until the lights go out',
  '{a} and {b} agree on something for the first time',
  'A visitor knows {a} by another name',
  '{b} goes missing for exactly one hour',
  'The weather turns, and {a} has to choose a side',
  '{a} opens the one door that {b} asked to keep shut',
];
const TURNS = [
  'By nightfall there are two sides to the same secret.',
  'What looked like an accident turns out to be an invitation.',
  'The way home is shorter than it was this morning.',
  'Somebody has been keeping count.',
  'It would be funny if it had not happened before.',
  'The answer has been hanging on the wall since the first day.',
  'And then somebody knocks.',
];

const JOURNEYS = [
  'This part follows one of its travellers from the first light to the last.',
  'This time the road ends earlier than the map says.',
  'A single night decides who stays and who moves on.',
  'What the summer built, one week of rain takes back.',
  'The oldest of them shows the others a way that only she remembers.',
  'For once there is enough of everything, and that is the trouble.',
  'Nothing moves for hours, and then everything does.',
];

/** `count` numbers the episodes of all seasons. The lists differ in length, so that pairs of sentences rarely repeat. */
function overview(info: SeriesInfo, cast: CastMember[], key: string, count: number): string {
  const next = (sentences: string[]) => sentences[count % sentences.length]!;
  if (cast.length < 2) return `${info.tagline} ${next(JOURNEYS)}`;
  const first = seededNumber(`${key}a`, cast.length);
  const second = (first + 1 + seededNumber(`${key}b`, cast.length - 1)) % cast.length;
  const opening = next(OPENINGS).replaceAll('{a}', cast[first]!.character).replaceAll('{b}', cast[second]!.character);
  return `${opening}. ${next(TURNS)}`;
}

/**
 * Start date of a season that is always running: a quarter to three quarters of its episodes are released at any time,
 * since the date moves on by half a season at a time. With `isComing`, the season always starts within a few weeks.
 */
function seasonStart(now: number, episodes: number, shift: number, isComing: boolean): number {
  const week = 7 * DAY;
  const half = Math.ceil(episodes / 2) * week;
  const origin = Date.UTC(2024, 0, 7, 18) + shift * DAY;
  const latest = origin + Math.floor((now - origin) / half) * half;
  return isComing ? latest + half : latest - Math.floor(episodes / 4) * week;
}

function episodesOf(info: SeriesInfo, cast: CastMember[], now: number): Episode[] {
  const seasons = info.past.map((season) => ({ ...season, start: Date.parse(`${season.from}T18:00:00Z`) }));
  for (const [season, isComing] of [
    [info.running, false],
    [info.coming, true],
  ] as const) {
    if (!season) continue;
    const start = seasonStart(now, season.titles.split('|').length, season.shift, isComing);
    seasons.push({ ...season, from: '', start });
  }
  // The first number depends on the series, so that not all of them begin with the same sentences.
  let count = seededNumber(info.id, OPENINGS.length * TURNS.length);
  return seasons.flatMap((season) =>
    season.titles.split('|').map((name, index) => {
      const key = `${info.id}:${season.number}:${index + 1}`;
      const released = season.start + index * 7 * DAY;
      const isOut = released <= now;
      return {
        season: season.number,
        episode: index + 1,
        name,
        overview: overview(info, cast, key, count++),
        released: new Date(released).toISOString(),
        runtime: info.runtime,
        rating: isOut ? Math.round((info.rating - 0.7 + seededNumber(key, 14) / 10) * 10) / 10 : 0,
        votes: isOut ? 40 + seededNumber(`${key}v`, 900) : 0,
        still: seededNumber(`${info.id}${season.number}`, STILL_COUNT) + index,
      };
    }),
  );
}

function withSimilar(titles: Omit<Title, 'similar'>[]): Title[] {
  const likeness = (a: Omit<Title, 'similar'>, b: Omit<Title, 'similar'>) =>
    a.genres.filter((genre) => b.genres.includes(genre)).length * 2 + (a.type === b.type ? 1 : 0) + b.rating / 10;
  return titles.map((title) => ({
    ...title,
    similar: titles
      .filter((other) => other.id !== title.id && other.genres.some((genre) => title.genres.includes(genre)))
      .sort((a, b) => likeness(title, b) - likeness(title, a))
      .slice(0, 12)
      .map((other) => other.id),
  }));
}

let latest: { minute: number; titles: Title[] } | undefined;

/** All titles at the time `now`, on which the dates of running seasons depend. */
export function libraryAt(now: number): Title[] {
  const minute = Math.floor(now / 60_000);
  if (latest?.minute !== minute) latest = { minute, titles: buildLibrary(minute * 60_000) };
  return latest.titles;
}

/** The newest year with films. In January that is still the last one. */
export const newestYear = (now: number): number => new Date(now - 31 * DAY).getUTCFullYear();

function buildLibrary(now: number): Title[] {
  // The films listed under the newest year always came out in January of the current one.
  const listedYear = Math.max(...films.map(({ year }) => year));
  const datedFilms = films.map((film) =>
    film.year === listedYear
      ? { ...film, year: newestYear(now), month: 1 }
      : { ...film, month: 1 + seededNumber(film.id, 9) },
  );
  const filmTitles = datedFilms.map((film, index) => ({
    id: film.id,
    tmdbId: 910001 + index,
    type: 'movie' as const,
    name: film.name,
    year: film.year,
    releaseInfo: String(film.year),
    released: `${film.year}-${String(film.month).padStart(2, '0')}-${String(1 + seededNumber(film.name, 27)).padStart(2, '0')}T00:00:00.000Z`,
    runtime: film.runtime,
    rating: film.rating,
    votes: 400 + seededNumber(film.name, 9000),
    certification: film.certification,
    genres: list(film.genres),
    tagline: film.tagline,
    description: film.description,
    directors: list(film.director),
    writers: list(film.writer),
    creators: [],
    cast: castOf(film.cast),
    countries: list(film.country),
    languages: list(film.language),
    studio: film.studio,
    status: 'Released' as const,
    episodes: [],
  }));
  const seriesTitles = series.map((info, index) => {
    const cast = castOf(info.cast);
    const episodes = episodesOf(info, cast, now);
    const regular = episodes.filter((episode) => episode.season > 0).map((episode) => episode.released);
    const goesOn = Boolean(info.running ?? info.coming);
    const year = Number(regular[0]!.slice(0, 4));
    return {
      id: info.id,
      tmdbId: 920001 + index,
      ...(info.kitsuId ? { kitsuId: info.kitsuId } : {}),
      type: 'series' as const,
      name: info.name,
      year,
      releaseInfo: goesOn ? `${year}-` : `${year}-${regular.at(-1)!.slice(0, 4)}`,
      released: regular[0]!,
      runtime: info.runtime,
      rating: info.rating,
      votes: 900 + seededNumber(info.name, 9000),
      certification: info.certification,
      genres: list(info.genres),
      tagline: info.tagline,
      description: info.description,
      directors: [],
      writers: [],
      creators: list(info.creator),
      cast,
      countries: list(info.country),
      languages: list(info.language),
      studio: info.network,
      status: goesOn ? ('Returning Series' as const) : ('Ended' as const),
      episodes,
    };
  });
  return withSimilar([...filmTitles, ...seriesTitles]);
}

export { people };
