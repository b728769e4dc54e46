import { isSecretUrl } from '#/core/servers/secretBases';
import { textOrNothing } from '#/core/values/records';
import {
  ARTWORK_BASE_URL,
  EPISODE_ART_BASE_URL,
  IMDB_IMAGE_BASE_URL,
  KITSU_IMAGE_BASE_URL,
  POSTER_PROXY_BASE_URL,
  SIMKL_POSTER_BASE_URL,
  TMDB_IMAGE_BASE_URL,
} from './imageHosts';

/** The addresses to try for one picture, best first. */
export interface PosterSources {
  uri?: string | undefined;
  fallbackUri?: string | undefined;
}

/**
 * What any record of a title may say about its pictures: an add-on's, a row of the library or the history, a tracker's
 * item. It comes from outside, so nothing here relies on a type.
 */
export interface PicturedTitle {
  poster?: unknown;
  background?: unknown;
  backdrop?: unknown;
  logo?: unknown;
  imdbId?: unknown;
  imdb_id?: unknown;
  id?: unknown;
  simklPoster?: unknown;
}

/** How long an episode list waits for a still before it shows the next picture. */
export const STILL_LOAD_TIMEOUT_MS = 5000;

const LOCAL = /^http:\/\/(localhost|127\.0\.0\.1|10\.0\.2\.2|\[::1\])(:\d+)?(\/|$)/i;

/** Pictures are loaded safely, except from this very device, where nobody can listen. */
export function normalizeRemoteImageUrl(address: string | null | undefined): string | undefined {
  if (!address) return undefined;
  // A linked server is reached as the user named it: on a home network it seldom speaks https.
  return LOCAL.test(address) || isSecretUrl(address) ? address : address.replace(/^http:\/\//i, 'https://');
}

const addressOf = (value: unknown) => (typeof value === 'string' ? normalizeRemoteImageUrl(value.trim()) : undefined);

/** The first two that are there, each once. */
function firstTwo(candidates: readonly (string | undefined)[]): string[] {
  return [...new Set(candidates.filter((address) => address !== undefined))].slice(0, 2);
}

function asSources([uri, fallbackUri]: readonly string[]): PosterSources {
  return { uri, fallbackUri };
}

/** What follows a service's own address; undefined for the address of another. */
function pathAt(base: string, address: string): string | undefined {
  return address.toLowerCase().startsWith(base.toLowerCase()) ? address.slice(base.length) : undefined;
}

type Artwork = 'poster' | 'background' | 'logo';
const artwork = (kind: Artwork, id: string) => `${ARTWORK_BASE_URL}/${kind}/medium/${id}/img`;

export const metahubPosterUrl = (imdbId: string): string => artwork('poster', imdbId);
export const artworkBackgroundUrl = (imdbId: string): string => artwork('background', imdbId);
const artworkLogoUrl = (imdbId: string): string => artwork('logo', imdbId);

const ARTWORK_POSTER = /^\/poster\/(?:small|medium|large)\/(tt\d{6,})\/img(?:[?#].*)?$/i;
const SIMKL_POSTER = /^\/posters\/[\w-]+\/[\w-]+_m\.webp$/i;
const WRAPPED_POSTER = /^\/\?url=([^&]+)(?:&.*)?$/i;
const TMDB_PICTURE = /^\/t\/p\/(?:w\d+|original)\/(.+)$/i;

const isSimklPoster = (address: string) => SIMKL_POSTER.test(pathAt(SIMKL_POSTER_BASE_URL, address) ?? '');

interface KnownPoster {
  /** The same picture in a fitting size, apart from the artwork service's, which is built from the id anyway. */
  address?: string;
  imdbId?: string | undefined;
}

/** A poster that an add-on took from a public picture service; undefined for one of its own choice. */
function knownPoster(address: string): KnownPoster | undefined {
  const id = ARTWORK_POSTER.exec(pathAt(ARTWORK_BASE_URL, address) ?? '')?.[1];
  if (id) return { imdbId: id };
  const wrapped = WRAPPED_POSTER.exec(pathAt(POSTER_PROXY_BASE_URL, address) ?? '')?.[1];
  if (wrapped && isSimklPoster(wrapped)) return { address: wrapped };
  if (isSimklPoster(address) || pathAt(IMDB_IMAGE_BASE_URL, address)?.startsWith('/')) return { address };
  const file = TMDB_PICTURE.exec(pathAt(TMDB_IMAGE_BASE_URL, address) ?? '')?.[1];
  return file ? { address: `${TMDB_IMAGE_BASE_URL}/t/p/w500/${file}` } : undefined;
}

interface PosterInfo {
  poster?: unknown;
  imdbId?: unknown;
  simklPoster?: unknown;
}

/**
 * A poster of the add-on's own choice comes first. One from a public service gives way to the artwork service's poster,
 * which has the size that cards want, and stands in for it. Kitsu's helps out anime without an IMDb id, and a tracker's
 * comes last.
 */
function posterCandidates({ poster, imdbId, simklPoster }: PosterInfo): string[] {
  const given = addressOf(poster);
  const publicPoster = given === undefined ? undefined : knownPoster(given);
  const ownId = typeof imdbId === 'string' ? imdbId.trim() : '';
  const id = /^tt\d{6,}$/.test(ownId) ? ownId : publicPoster?.imdbId;
  const byId = id && metahubPosterUrl(id);
  const kitsuId = id ? undefined : /^kitsu:(\d+)(?::|$)/i.exec(ownId)?.[1];
  const kitsu = kitsuId && `${KITSU_IMAGE_BASE_URL}/anime/poster_images/${kitsuId}/medium.jpg`;
  const order = publicPoster ? [byId, publicPoster.address] : [given, byId];
  return firstTwo([...order, kitsu, addressOf(simklPoster)]);
}

/** As the record has it, with whatever follows the digits. */
export function getImdbId({ imdbId, imdb_id, id }: PicturedTitle): string | undefined {
  return [imdbId, imdb_id, id].find((value): value is string => typeof value === 'string' && /^tt\d/.test(value));
}

/** The title's id without an episode behind it, or else whatever id it has in an add-on's own scheme. */
function posterId(title: PicturedTitle): string | undefined {
  const { imdbId, imdb_id, id } = title;
  const bareImdbId = /^tt\d{6,}/.exec(getImdbId(title) ?? '')?.[0];
  return (
    bareImdbId ?? [imdbId, imdb_id, id].find((value): value is string => typeof value === 'string' && !!value.trim())
  );
}

const postersOf = (title: PicturedTitle) =>
  posterCandidates({ poster: title.poster, imdbId: posterId(title), simklPoster: title.simklPoster });

export const getPosterSources = (title: PicturedTitle): PosterSources => asSources(postersOf(title));

export const getPosterUrl = (title: PicturedTitle): string | undefined => postersOf(title)[0];

export function getBackgroundUrl(title: PicturedTitle): string | undefined {
  const own = normalizeRemoteImageUrl(textOrNothing(title.background ?? title.backdrop));
  if (own) return own;
  const imdbId = getImdbId(title);
  return imdbId ? artworkBackgroundUrl(imdbId) : getPosterUrl(title);
}

export function getLogoUrl(title: PicturedTitle): string | undefined {
  const own = normalizeRemoteImageUrl(textOrNothing(title.logo));
  const imdbId = getImdbId(title);
  return own ?? (imdbId && artworkLogoUrl(imdbId));
}

/** The widest that each size of a still serves, in pixels of the device. */
const STILL_SIZES = [
  { upTo: 333, size: 'w300' },
  { upTo: 858, size: 'w780' },
  { upTo: Number.POSITIVE_INFINITY, size: 'w1280' },
] as const;

const TMDB_STILL = /^\/t\/p\/(?:w300|w780|w1280|original)(\/[^?#]+)$/i;

/** A still in the size that it is drawn at; an address of unknown rules stays. */
function sizedStill(value: unknown, pixels: number): string | undefined {
  const address = addressOf(value);
  if (address === undefined) return undefined;
  const size = STILL_SIZES.find(({ upTo }) => pixels <= upTo)?.size ?? 'w1280';
  const tmdbFile = TMDB_STILL.exec(pathAt(TMDB_IMAGE_BASE_URL, address) ?? '')?.[1];
  if (tmdbFile) return `${TMDB_IMAGE_BASE_URL}/t/p/${size}${tmdbFile}`;
  if (pathAt(EPISODE_ART_BASE_URL, address) === undefined) return address;
  return address.replace(/\/(?:w300|w780)\.jpg$/i, `/${size === 'w300' ? size : 'w780'}.jpg`);
}

/** A still of an episode, or the series' backdrop in its place, for a picture `width` units wide. */
export function getStillSources(still: unknown, backdrop: unknown, width: number, pixelRatio: number): PosterSources {
  const pixels = Math.ceil(width * pixelRatio);
  return asSources(firstTwo([sizedStill(still, pixels), sizedStill(backdrop, pixels)]));
}
