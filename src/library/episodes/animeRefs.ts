import type { AddonVideo } from '#/addons/addonTypes';
import { isFullImdbId } from '../titles/fullImdbId';

const ANIME_NAMESPACES = ['kitsu', 'mal', 'anilist', 'anidb'] as const;

type AnimeNamespace = (typeof ANIME_NAMESPACES)[number];

/** An entry of an anime catalogue, usually one season of a show. */
interface AnimeCatalogRef {
  ns: AnimeNamespace;
  /** Digits. */
  id: string;
}

/** An episode in an anime catalogue, which numbers the episodes of each entry from 1. */
export interface AnimeRef extends AnimeCatalogRef {
  episode: number;
}

const namespaces = ANIME_NAMESPACES.join('|');
const REF = new RegExp(`^(${namespaces}):(\\d{1,10}):(\\d{1,5})$`);
const CATALOG_ID = new RegExp(`^(${namespaces}):(\\d{1,10})(?::|$)`, 'i');

export const encodeAnimeRef = (ref: AnimeRef | undefined): string | undefined =>
  ref && `${ref.ns}:${ref.id}:${ref.episode}`;

export function parseAnimeRef(text: unknown): AnimeRef | undefined {
  const [, ns, id, episode] = (typeof text === 'string' && REF.exec(text)) || [];
  return id && Number(episode) >= 1 ? { ns: ns as AnimeNamespace, id, episode: Number(episode) } : undefined;
}

/** Decodes an id from a URL. */
export function decodeId(id: string): string {
  try {
    return decodeURIComponent(id);
  } catch {
    // The id contains a literal "%".
    return id;
  }
}

/** Also accepts the id of an episode, such as "kitsu:42:3". */
export function animeCatalogRef(catalogId: string | null | undefined): AnimeCatalogRef | undefined {
  const [, ns, id] = CATALOG_ID.exec(decodeId((catalogId ?? '').trim())) ?? [];
  return id ? { ns: ns?.toLowerCase() as AnimeNamespace, id } : undefined;
}

export const isAnimeCatalogId = (catalogId: string | null | undefined): boolean =>
  animeCatalogRef(catalogId) !== undefined;

interface CatalogVideo {
  imdbId?: string | null;
  type?: string | null;
  videoId?: string | null;
  /** IMDb's numbers. */
  season?: number | null;
  episode?: number | null;
}

/**
 * The IMDb id of an anime catalogue's film or episode, for add-ons that don't know the catalogue's ids. Undefined for
 * other catalogues, and if the episode's numbers on IMDb are unknown.
 */
export function animeIdOnImdb({ imdbId, type, videoId, season, episode }: CatalogVideo): string | undefined {
  if (!isFullImdbId(imdbId) || !isAnimeCatalogId(videoId)) return undefined;
  if (season != null && episode != null) return `${imdbId}:${season}:${episode}`;
  return type === 'movie' ? imdbId : undefined;
}

/** The ids under which add-ons may know a video: its own, and for an anime its IMDb id. */
export function idsForAddons(video: CatalogVideo & { videoId: string }): string[] {
  const onImdb = animeIdOnImdb(video);
  return onImdb ? [video.videoId, onImdb] : [video.videoId];
}

/** The video's `episode`, or else the number at the end of its id. */
export function catalogEpisodeNumber({ episode, id }: Partial<AddonVideo>): number | undefined {
  if (Number.isInteger(episode) && episode! >= 1) return episode;
  const [, trailing] = /:(\d{1,5})$/.exec(id ?? '') ?? [];
  return trailing === undefined ? undefined : Number(trailing);
}

export function animeRefFor(video: AddonVideo, catalogId: string | null | undefined): AnimeRef | undefined {
  const entry = animeCatalogRef(catalogId);
  const episode = catalogEpisodeNumber(video);
  return entry && episode !== undefined ? { ...entry, episode } : undefined;
}
