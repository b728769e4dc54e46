import { isSecretUrl } from '#/core/servers/secretBases';
import { textOrUndefined } from '#/core/values/records';
import {
  ARTWORK_BASE_URL,
  EPISODE_ART_BASE_URL,
  IMDB_IMAGE_BASE_URL,
  KITSU_IMAGE_BASE_URL,
  POSTER_PROXY_BASE_URL,
  SIMKL_POSTER_BASE_URL,
  TMDB_IMAGE_BASE_URL,
} from './imageHosts';

/** The URLs to try for one image, best first. */
export interface PosterSources {
  uri?: string;
  fallbackUri?: string;
}

/**
 * The image fields of any title record: an add-on's, a library or history entry, a tracker's item. They are `unknown`
 * since the data is not validated.
 */
export interface TitleWithImages {
  poster?: unknown;
  background?: unknown;
  backdrop?: unknown;
  logo?: unknown;
  imdbId?: unknown;
  imdb_id?: unknown;
  id?: unknown;
  simklPoster?: unknown;
}

/** How long an episode's still may take before the backdrop is tried. */
export const STILL_LOAD_TIMEOUT_MS = 5000;

const LOCAL = /^http:\/\/(localhost|127\.0\.0\.1|10\.0\.2\.2|\[::1\])(:\d+)?(\/|$)/i;
/** A port for http doesn't support https. Ports that end in 443 are for https, but add-ons behind a proxy may say http. */
const HTTP_PORT = /^http:\/\/[^/]+:(?!\d*443\b)\d+(\/|$)/i;

/** Upgrades a URL to https, except for servers on this device and ports for http. */
export function normalizeRemoteImageUrl(address: string | null | undefined): string | undefined {
  if (!address) return undefined;
  // A linked media server keeps the scheme that the user entered: on a home network it rarely supports https.
  const staysHttp = LOCAL.test(address) || HTTP_PORT.test(address) || isSecretUrl(address);
  return staysHttp ? address : address.replace(/^http:\/\//i, 'https://');
}

const addressOf = (value: unknown) => (typeof value === 'string' ? normalizeRemoteImageUrl(value.trim()) : undefined);

/** The first two distinct URLs. */
function firstTwo(candidates: readonly (string | undefined)[]): string[] {
  return [...new Set(candidates.filter((address) => address !== undefined))].slice(0, 2);
}

function asSources([uri, fallbackUri]: readonly string[]): PosterSources {
  return { uri, fallbackUri };
}

/** The rest of `address` after `base`, or undefined if it starts differently. */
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
  /** The poster's URL, for TMDB in card size. Omitted for the artwork service, whose URL is built from `imdbId`. */
  address?: string;
  imdbId?: string;
}

/** Recognises a poster of a public image service. Returns undefined for any other URL. */
function knownPoster(address: string): KnownPoster | undefined {
  const id = ARTWORK_POSTER.exec(pathAt(ARTWORK_BASE_URL, address) ?? '')?.[1];
  if (id) return { imdbId: id };
  const wrapped = WRAPPED_POSTER.exec(pathAt(POSTER_PROXY_BASE_URL, address) ?? '')?.[1];
  if (wrapped && isSimklPoster(wrapped)) return { address: wrapped };
  if (isSimklPoster(address) || pathAt(IMDB_IMAGE_BASE_URL, address)?.startsWith('/')) return { address };
  const file = TMDB_PICTURE.exec(pathAt(TMDB_IMAGE_BASE_URL, address) ?? '')?.[1];
  return file ? { address: `${TMDB_IMAGE_BASE_URL}/t/p/w500/${file}` } : undefined;
}

export const isPublicPoster = (address: string): boolean => knownPoster(addressOf(address) ?? '') !== undefined;

interface PosterInfo {
  poster?: unknown;
  imdbId?: unknown;
  simklPoster?: unknown;
}

/**
 * Poster URLs, best first: `poster`, the artwork service's, Kitsu's for anime without an IMDb id, the tracker's, and
 * `poster` as given, since its host may lack https. If `poster` is from a public image service, the artwork service's URL
 * comes first, since its image is card-sized.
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
  const asGiven = given && !publicPoster ? String(poster).trim() : undefined;
  return firstTwo([...order, kitsu, addressOf(simklPoster), asGiven]);
}

/** The IMDb id as stored, which may include an episode (tt1234567:1:2). */
export function getImdbId({ imdbId, imdb_id, id }: TitleWithImages): string | undefined {
  return [imdbId, imdb_id, id].find((value): value is string => typeof value === 'string' && /^tt\d/.test(value));
}

/** The IMDb id without an episode, or else the first id of any kind. */
function posterId(title: TitleWithImages): string | undefined {
  const { imdbId, imdb_id, id } = title;
  const bareImdbId = /^tt\d{6,}/.exec(getImdbId(title) ?? '')?.[0];
  return (
    bareImdbId ?? [imdbId, imdb_id, id].find((value): value is string => typeof value === 'string' && !!value.trim())
  );
}

const postersOf = (title: TitleWithImages) =>
  posterCandidates({ poster: title.poster, imdbId: posterId(title), simklPoster: title.simklPoster });

export const getPosterSources = (title: TitleWithImages): PosterSources => asSources(postersOf(title));

export const getPosterUrl = (title: TitleWithImages): string | undefined => postersOf(title)[0];

export function getBackgroundUrl(title: TitleWithImages): string | undefined {
  const own = normalizeRemoteImageUrl(textOrUndefined(title.background ?? title.backdrop));
  if (own) return own;
  const imdbId = getImdbId(title);
  return imdbId ? artworkBackgroundUrl(imdbId) : getPosterUrl(title);
}

export function getLogoUrl(title: TitleWithImages): string | undefined {
  const own = normalizeRemoteImageUrl(textOrUndefined(title.logo));
  const imdbId = getImdbId(title);
  return own ?? (imdbId && artworkLogoUrl(imdbId));
}

/** Which image size to request up to which width in device pixels. */
const STILL_SIZES = [
  { upTo: 333, size: 'w300' },
  { upTo: 858, size: 'w780' },
  { upTo: Number.POSITIVE_INFINITY, size: 'w1280' },
] as const;

const TMDB_STILL = /^\/t\/p\/(?:w300|w780|w1280|original)(\/[^?#]+)$/i;

/** The URL of a still in the size closest to `pixels`. URLs of unknown services stay unchanged. */
function sizedStill(value: unknown, pixels: number): string | undefined {
  const address = addressOf(value);
  if (address === undefined) return undefined;
  const size = STILL_SIZES.find(({ upTo }) => pixels <= upTo)?.size ?? 'w1280';
  const tmdbFile = TMDB_STILL.exec(pathAt(TMDB_IMAGE_BASE_URL, address) ?? '')?.[1];
  if (tmdbFile) return `${TMDB_IMAGE_BASE_URL}/t/p/${size}${tmdbFile}`;
  if (pathAt(EPISODE_ART_BASE_URL, address) === undefined) return address;
  return address.replace(/\/(?:w300|w780)\.jpg$/i, `/${size === 'w300' ? size : 'w780'}.jpg`);
}

/** An episode's still, with the series' backdrop as fallback. `width` is in layout units. */
export function getStillSources(still: unknown, backdrop: unknown, width: number, pixelRatio: number): PosterSources {
  const pixels = Math.ceil(width * pixelRatio);
  return asSources(firstTwo([sizedStill(still, pixels), sizedStill(backdrop, pixels)]));
}
