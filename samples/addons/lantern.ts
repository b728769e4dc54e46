import { channels, libraryAt, type Title } from '../library/library';
import { animeMeta, catalogPage, fullMeta, matchesSearch, preview } from './metas';
import type { Addon } from './protocol';

interface Shelf {
  type: string;
  id: string;
  name: string;
  holds(title: Title, now: number): boolean;
  wide?: boolean;
}

const DAY = 86_400_000;
const film = (title: Title) => title.type === 'movie';
const show = (title: Title) => title.type === 'series';
const has = (title: Title, ...genres: string[]) => genres.some((genre) => title.genres.includes(genre));

function hasEpisodeWithin(title: Title, from: number, to: number): boolean {
  return title.episodes.some((episode) => Date.parse(episode.released) > from && Date.parse(episode.released) <= to);
}

const SHELVES: Shelf[] = [
  { type: 'movie', id: 'wide', name: 'On the Big Screen', wide: true, holds: (t) => film(t) && t.rating >= 7.6 },
  { type: 'series', id: 'week', name: 'New This Week', holds: (t, now) => hasEpisodeWithin(t, now - 7 * DAY, now) },
  { type: 'series', id: 'next', name: 'Back Soon', holds: (t, now) => hasEpisodeWithin(t, now, now + 7 * DAY) },
  { type: 'movie', id: 'far', name: 'Far From Home', holds: (t) => film(t) && has(t, 'Adventure', 'Sci-Fi') },
  { type: 'movie', id: 'dark', name: 'After Dark', holds: (t) => film(t) && has(t, 'Crime', 'Horror', 'Mystery') },
  { type: 'movie', id: 'heart', name: 'Close to the Heart', holds: (t) => film(t) && has(t, 'Romance', 'Drama') },
  { type: 'movie', id: 'laugh', name: 'Two Minutes of Laughter', holds: (t) => film(t) && has(t, 'Comedy') },
  { type: 'series', id: 'whole', name: 'Told to the End', holds: (t) => show(t) && t.status === 'Ended' },
  { type: 'movie', id: 'small', name: 'For Small People', holds: (t) => film(t) && has(t, 'Family') },
  { type: 'series', id: 'bedtime', name: 'Before Bedtime', holds: (t) => show(t) && has(t, 'Kids', 'Family') },
  { type: 'anime', id: 'anime', name: 'Drawn in the East', holds: (t) => t.kitsuId !== undefined },
];

function asItem(shelf: Shelf, title: Title, origin: string): object {
  if (shelf.type === 'anime') {
    const { videos: _, trailers: __, ...meta } = animeMeta(title, origin);
    return meta;
  }
  const item = preview(title, origin);
  return shelf.wide ? { ...item, poster: item.background, posterShape: 'landscape' } : item;
}

function channelMeta(channel: (typeof channels)[number], origin: string) {
  const picture = `${origin}/tmdb/t/p/original/channel-${channel.id.replace('kinzo-live:', '')}.jpg`;
  return { ...channel, type: 'tv', poster: picture, background: picture, posterShape: 'landscape' };
}

/** A second catalogue add-on, with themed catalogues, an anime catalogue that has its own IDs, and live channels. */
export const lantern: Addon = {
  manifest: (origin) => ({
    id: 'home.kinzo.lantern',
    version: '1.2.0',
    name: 'Lantern Row',
    description: 'Hand-picked shelves, anime and live channels.',
    logo: `${origin}/logos/lantern.svg`,
    resources: ['catalog', 'meta', { name: 'stream', types: ['tv'] }],
    types: ['movie', 'series', 'anime', 'tv'],
    idPrefixes: ['tt', 'kitsu:', 'kinzo-live:'],
    catalogs: [
      ...SHELVES.map(({ type, id, name }) => ({ type, id, name, extra: [{ name: 'skip' }] })),
      { type: 'tv', id: 'live', name: 'On Air', extra: [{ name: 'search' }] },
    ],
  }),
  catalog({ type, id, extra, origin }) {
    if (type === 'tv' && id === 'live') {
      const search = (extra.get('search') ?? '').toLowerCase();
      const found = channels.filter((channel) => channel.name.toLowerCase().includes(search));
      return catalogPage(
        found.map((channel) => channelMeta(channel, origin)),
        extra,
      );
    }
    const shelf = SHELVES.find((candidate) => candidate.type === type && candidate.id === id);
    if (!shelf) return null;
    const now = Date.now();
    const search = extra.get('search');
    const titles = libraryAt(now)
      .filter((title) => shelf.holds(title, now) && (!search || matchesSearch(title, search)))
      .sort((a, b) => b.votes - a.votes);
    return catalogPage(
      titles.map((title) => asItem(shelf, title, origin)),
      extra,
    );
  },
  meta({ id, origin }) {
    const channel = channels.find((candidate) => candidate.id === id);
    if (channel) return { meta: channelMeta(channel, origin) };
    const titles = libraryAt(Date.now());
    const anime = titles.find((title) => title.kitsuId !== undefined && `kitsu:${title.kitsuId}` === id);
    if (anime) return { meta: animeMeta(anime, origin) };
    const title = titles.find((candidate) => candidate.id === id);
    return title ? { meta: fullMeta(title, origin) } : null;
  },
  stream({ id, origin }) {
    const channel = channels.find((candidate) => candidate.id === id);
    if (!channel) return null;
    const name = id.replace('kinzo-live:', '');
    return { streams: [{ name: 'Live\n720p', title: channel.name, url: `${origin}/live/${name}/index.m3u8` }] };
  },
};
