import { createHash } from 'node:crypto';
import type { BaseItemDto } from '@jellyfin/sdk/lib/generated-client/models';
import { TEST_CARD_SECONDS } from '../films/filmStore';
import { libraryAt, STILL_COUNT, seededNumber, type Title } from '../library/library';
import { type Playable, playable } from '../library/playables';

export type Flavor = 'jellyfin' | 'emby';

export const TICKS_PER_SECOND = 10_000_000;

/** A library, collection, film, series, season or episode. */
export interface Item {
  id: string;
  info: BaseItemDto;
  /** IDs of all items that contain this one, nearest first. */
  parents: string[];
  /** Files in samples/pictures/, by the server's image types. */
  pictures: { primary?: string; backdrop?: string };
  /** The film that the item plays. Null for the test card, undefined for folders. */
  film?: Playable | null;
}

const NOT_HELD = 'Saltwater Sky';
const WITHOUT_IMDB_ID = 'Paper Moons';
/** Names that differ from the catalogue's. */
const OWN_NAMES: Record<string, string | undefined> = { 'Midnight at the Orrery': 'Mitternacht im Planetarium' };
const COLLECTIONS = { 'Family Evenings': 'Family', 'Other Worlds': 'Sci-Fi' };
const DAY = 86_400_000;

/** Jellyfin's IDs are 32 hexadecimal digits, Emby's are numbers. */
export function idOf(flavor: Flavor, key: string): string {
  const digits = createHash('md5').update(`${flavor}:${key}`).digest('hex');
  return flavor === 'jellyfin' ? digits : String(Number.parseInt(digits.slice(0, 11), 16));
}

const picturesOf = (id: string) => ({ primary: `${id}/poster.webp`, backdrop: `${id}/backdrop-small.webp` });

/** All items by ID. `extraFilms` adds a library "Archive" with that many films. */
export function buildCatalog(flavor: Flavor, now: number, extraFilms: number): Map<string, Item> {
  const items = new Map<string, Item>();
  const add = (key: string, info: BaseItemDto, parents: Item[], rest: Partial<Item> = {}): Item => {
    const DateCreated = new Date(Date.UTC(2026, 0, 1) - seededNumber(key, 900) * DAY).toISOString();
    const seconds = rest.film?.seconds ?? TEST_CARD_SECONDS;
    const kind: BaseItemDto =
      rest.film === undefined
        ? { IsFolder: true }
        : { IsFolder: false, MediaType: 'Video', RunTimeTicks: seconds * TICKS_PER_SECOND };
    const id = idOf(flavor, key);
    const within = parents.flatMap((parent) => [parent.id, ...parent.parents]);
    const item = { id, info: { Id: id, DateCreated, ...kind, ...info }, parents: within, pictures: {}, ...rest };
    items.set(id, item);
    return item;
  };
  const addLibrary = (Name: string, CollectionType: BaseItemDto['CollectionType']) =>
    add(Name, { Name, Type: 'CollectionFolder', CollectionType }, []);
  const infoOf = (title: Title): BaseItemDto => ({
    Name: OWN_NAMES[title.name] ?? title.name,
    ProductionYear: title.year,
    Overview: title.description,
    Genres: title.genres,
    CommunityRating: title.rating,
    OfficialRating: title.certification,
    ProviderIds: { ...(title.name === WITHOUT_IMDB_ID ? {} : { Imdb: title.id }), Tmdb: String(title.tmdbId) },
  });
  const addEpisode = (series: Item, season: number, episode: number, info: BaseItemDto, rest: Partial<Item>) => {
    const ofSeries = { SeriesId: series.id, SeriesName: series.info.Name };
    const key = `${series.id}:${season}`;
    const name = season === 0 ? 'Specials' : `Season ${season}`;
    const parent =
      items.get(idOf(flavor, key)) ??
      add(key, { Name: name, Type: 'Season', IndexNumber: season, ...ofSeries }, [series]);
    const numbers = { ParentIndexNumber: season, IndexNumber: episode, SeasonId: parent.id };
    add(`${key}:${episode}`, { Type: 'Episode', ...ofSeries, ...numbers, ...info }, [parent], rest);
  };

  const movies = addLibrary('Movies', 'movies');
  const shows = addLibrary('Shows', 'tvshows');
  const boxSets = addLibrary('Collections', 'boxsets');
  addLibrary('Music', 'music');
  const titles = libraryAt(now).filter((title) => title.name !== NOT_HELD);
  const films = titles.filter((title) => title.type === 'movie');
  const collections = Object.entries(COLLECTIONS).map(([Name, genre]) => {
    const cover = films.findLast((title) => title.genres.includes(genre))!;
    return { genre, item: add(Name, { Name, Type: 'BoxSet' }, [boxSets], { pictures: picturesOf(cover.id) }) };
  });
  const collectionsOf = ({ genres }: Title) =>
    collections.filter(({ genre }) => genres.includes(genre)).map(({ item }) => item);
  for (const title of films) {
    const rest = { pictures: picturesOf(title.id), film: playable(title.id, now) };
    add(title.id, { ...infoOf(title), Type: 'Movie' }, [movies, ...collectionsOf(title)], rest);
  }
  for (const title of titles.filter(({ type }) => type === 'series')) {
    const rest = { pictures: picturesOf(title.id) };
    const series = add(title.id, { ...infoOf(title), Type: 'Series' }, [shows, ...collectionsOf(title)], rest);
    for (const { season, episode, name, overview, still } of title.episodes) {
      const film = playable(`${title.id}:${season}:${episode}`, now);
      const pictures = { primary: `${title.id}/still-${still % STILL_COUNT}.webp` };
      if (film) addEpisode(series, season, episode, { Name: name, Overview: overview }, { film, pictures });
    }
  }

  // Home videos, which have no provider IDs.
  const holiday = { pictures: { primary: 'tt9910015/portrait.webp' }, film: null };
  add('holiday', { Name: 'Holiday at the Lake', Type: 'Movie', ProductionYear: 2018 }, [movies], holiday);
  const diaries = add('diaries', { Name: 'Garden Diaries', Type: 'Series', ProductionYear: 2020 }, [shows], {
    pictures: { primary: 'tt9910011/portrait.webp' },
  });
  for (const [index, Name] of ['Sowing', 'Weeding', 'Harvest', 'First Frost'].entries()) {
    addEpisode(diaries, 1 + Math.floor(index / 2), 1 + (index % 2), { Name }, { film: null });
  }

  const archive = extraFilms > 0 ? [addLibrary('Archive', 'movies')] : [];
  for (let index = 0; index < extraFilms; index++) {
    const Name = `Reel ${String(index + 1).padStart(5, '0')}`;
    const info: BaseItemDto = { Name, Type: 'Movie', DateCreated: new Date(Date.UTC(2020, 0) - index * DAY).toJSON() };
    add(Name, info, archive, { pictures: picturesOf(films[index % films.length]!.id), film: null });
  }
  return items;
}
