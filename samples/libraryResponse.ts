import { pictureAddresses, stillAddress } from './addresses';
import { libraryAt, people, seededNumber, type Title } from './library/library';

function studioPath(name: string): string {
  return `/studio-${name.toLowerCase().replaceAll(' ', '-')}.png`;
}

/** In dollars. Films with good ratings usually earn more than they cost. */
function moneyOf({ id, type, rating }: Title) {
  if (type !== 'movie') return { budget: null, revenue: null };
  const budget = (5 + seededNumber(`${id}cost`, 90)) * 1_000_000;
  return {
    budget,
    revenue: Math.round((budget * rating ** 2 * (60 + seededNumber(`${id}gain`, 80))) / 4_000_000) * 1000,
  };
}

/** The metadata of the sample library. The backend fetches it, since it has no metadata of its own. */
export function libraryResponse(origin: string, now: number) {
  const titles = libraryAt(now);
  return {
    /** Images are at this URL + "/t/p/" + size + path, such as `portraitPath`. */
    tmdbImageBase: `${origin}/tmdb`,
    titles: titles.map((title) => ({
      ...title,
      ...pictureAddresses(origin, title.id),
      ...moneyOf(title),
      /** 2:3, without text. */
      portraitPath: `/${title.id}-portrait.jpg`,
      /** 16:9, without text. */
      backdropPath: `/${title.id}-backdrop.jpg`,
      trailers: ['Official trailer', 'Behind the scenes'].map((name, index) => ({
        key: `kz-${title.id.slice(2)}-${index + 1}`,
        name,
      })),
      episodes: title.episodes.map((episode) => ({
        ...episode,
        thumbnail: stillAddress(origin, title, episode.still),
      })),
    })),
    people: people.map((person) => ({ ...person, profileUrl: `${origin}/tmdb/t/p/w300/person-${person.id}.jpg` })),
    studios: [...new Set(titles.map((title) => title.studio))].map((name) => ({ name, logo: studioPath(name) })),
  };
}
