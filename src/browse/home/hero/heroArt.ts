import { backendQueries } from '#/browse/backendQueries';
import {
  artworkBackgroundUrl,
  getBackgroundUrl,
  getImdbId,
  type TitleWithImages,
} from '#/cards/artwork/imageAddresses';
import { ARTWORK_BASE_URL, TMDB_IMAGE_BASE_URL } from '#/cards/artwork/imageHosts';
import { createSingleFlight, isFresh, setBounded } from '#/core/caching';
import { storage } from '#/core/storage';
import { type Fields, isRecord, recordsIn } from '#/core/values/records';
import type { EnrichEntry } from './enrichCache';

const HERO_ART_MIN_VOTES = 4;
const HERO_ART_MIN_RATING = 5;
export const HERO_ART_MAX_ENTRIES = 300;
const DAY = 24 * 60 * 60 * 1000;
export const HERO_ART_TTL_MS = 30 * DAY;
/** Cache lifetime for "no usable poster". Shorter, since the title may get one. */
export const HERO_ART_NONE_TTL_MS = 7 * DAY;
const HERO_ART_STORE_KEY = 'hero_art_v1';
/** Aspect ratio (width / height) below which a poster fills the area better than a backdrop. */
const HERO_PORTRAIT_MAX_ASPECT = Math.sqrt(32 / 27);
/** Maximum time to wait for art. */
export const SETTLE_MS = 1200;

export interface HeroArtState {
  uri: string | null | undefined;
  /** Whether `uri` is final and can be shown. */
  settled: boolean;
}

const isPath = (value: unknown): value is string => typeof value === 'string' && value.startsWith('/');
const numberIn = (value: unknown) => (typeof value === 'number' ? value : 0);

/** Path of the best-rated textless poster with enough votes. */
export function pickHeroArt(images: unknown): string | null {
  const [best] = recordsIn(isRecord(images) ? images.posters : undefined)
    .map(({ file_path, iso_639_1, vote_count, vote_average }) => ({
      path: file_path,
      isTextless: !iso_639_1 || iso_639_1 === 'xx',
      votes: numberIn(vote_count),
      rating: numberIn(vote_average),
    }))
    .filter(({ path, isTextless, votes, rating }) => {
      return isPath(path) && isTextless && votes >= HERO_ART_MIN_VOTES && rating >= HERO_ART_MIN_RATING;
    })
    .sort((a, b) => b.rating - a.rating || b.votes - a.votes);
  return best ? (best.path as string) : null;
}

export function heroArtUrl(path: string, pixelWidth = 0): string {
  const size = pixelWidth > 0 && pixelWidth <= 900 ? 'w780' : 'w1280';
  return `${TMDB_IMAGE_BASE_URL}/t/p/${size}${path}`;
}

interface HeroArtServices {
  /** Returns TMDB's titles for an IMDb id. */
  find(imdbId: string): Promise<unknown>;
  images(kind: 'movie' | 'tv', tmdbId: number): Promise<unknown>;
  load(): string | null;
  save(text: string): void;
  now(): number;
}

interface HeroArtLookup {
  /** The poster's path. Null if there is none, undefined if the look-up failed. */
  promise: Promise<string | null | undefined>;
  startedAt: number;
}

interface Remembered {
  /** The poster's path, or null. */
  p: string | null;
  /** When the poster was looked up, in epoch milliseconds. */
  t: number;
}

/** Finds posters for heroes and caches them across restarts. Concurrent look-ups of a title share one request. */
export function createHeroArtResolver({ find, images, load, save, now }: HeroArtServices) {
  const share = createSingleFlight<string | null | undefined>();
  const lookups = new WeakMap<HeroArtLookup['promise'], HeroArtLookup>();
  /** Results by IMDb id, oldest first. */
  let remembered: Map<string, Remembered> | undefined;

  function readRemembered(): Map<string, Remembered> {
    if (remembered) return remembered;
    remembered = new Map();
    try {
      for (const [imdbId, entry] of Object.entries(JSON.parse(load() || '{}') as Fields)) {
        if (!isRecord(entry) || typeof entry.t !== 'number') continue;
        if (entry.p === null || isPath(entry.p)) remembered.set(imdbId, { p: entry.p, t: entry.t });
      }
    } catch {
      // The cache is corrupt, so start with an empty one.
    }
    return remembered;
  }

  function remember(imdbId: string, path: string | null): void {
    const entries = readRemembered();
    setBounded(entries, imdbId, { p: path, t: now() }, HERO_ART_MAX_ENTRIES);
    save(JSON.stringify(Object.fromEntries(entries)));
  }

  async function lookUp(imdbId: string, type: string): Promise<string | null> {
    const found = await find(imdbId);
    const [series] = recordsIn(isRecord(found) ? found.tv_results : undefined);
    const [film] = recordsIn(isRecord(found) ? found.movie_results : undefined);
    const chosen = type === 'series' ? (series ?? film) : (film ?? series);
    if (typeof chosen?.id !== 'number') return null;
    return pickHeroArt(await images(chosen === series ? 'tv' : 'movie', chosen.id));
  }

  return {
    /** Returns undefined unless a fresh result is cached. */
    peek(imdbId: string): { path: string | null } | undefined {
      const entry = readRemembered().get(imdbId);
      if (!entry) return undefined;
      const life = entry.p === null ? HERO_ART_NONE_TTL_MS : HERO_ART_TTL_MS;
      return isFresh(entry.t, life, now()) ? { path: entry.p } : undefined;
    },

    start(imdbId: string, type: string): HeroArtLookup {
      const promise = share(imdbId, () =>
        lookUp(imdbId, type).then(
          (path) => {
            remember(imdbId, path);
            return path;
          },
          // The hero falls back to its backdrop, and the next look-up tries again.
          () => undefined,
        ),
      );
      const lookup = lookups.get(promise) ?? { promise, startedAt: now() };
      lookups.set(promise, lookup);
      return lookup;
    },
  };
}

export const heroArtResolver = createHeroArtResolver({
  find: backendQueries.findOnTmdb,
  images: backendQueries.tmdbImages,
  load: () => storage.getItem(HERO_ART_STORE_KEY),
  save: (text) => storage.setItem(HERO_ART_STORE_KEY, text),
  now: Date.now,
});

/** An IMDb id of any length; `isFullImdbId` requires seven digits. */
export const isImdbId = (imdbId: string | null | undefined): imdbId is string => /^tt\d+$/.test(imdbId ?? '');

/** The cached URL. Null for a title without art, undefined before a look-up. */
export function peekHeroArtUri(imdbId: string | null | undefined, pixelWidth: number): string | null | undefined {
  const remembered = isImdbId(imdbId) ? heroArtResolver.peek(imdbId) : undefined;
  return remembered && (remembered.path === null ? null : heroArtUrl(remembered.path, pixelWidth));
}

export function heroAreaWantsPortraitArt(width: number, height: number): boolean {
  return width > 0 && height > 0 && width / height < HERO_PORTRAIT_MAX_ASPECT;
}

/** The slides that may look up art: the visible one and the next. */
export function heroArtLookupIndices(count: number, current: number): number[] {
  if (count <= 0) return [];
  const shown = ((current % count) + count) % count;
  return count === 1 ? [shown] : [shown, (shown + 1) % count];
}

interface HeroSourceInfo {
  wantsArt: boolean;
  art: HeroArtState;
  backdrop: string | null | undefined;
  backdropSettled: boolean;
}

/** Returns the poster if it is wanted and available, or the backdrop once it is certain that there is no poster. */
export function heroLayerSource({ wantsArt, art, backdrop, backdropSettled }: HeroSourceInfo): HeroArtState {
  const own = backdropSettled ? { uri: backdrop, settled: true } : { uri: null, settled: false };
  if (!wantsArt) return own;
  if (art.uri) return { uri: art.uri, settled: true };
  return art.settled ? own : { uri: null, settled: false };
}

/** Requests the artwork service's backgrounds in a hero's size. Other URLs stay as they are. */
function heroSized(address: string): string {
  const start = `${ARTWORK_BASE_URL}/background/`;
  if (!address.startsWith(start)) return address;
  return start + address.slice(start.length).replace(/^(?:small|medium)\//, 'large/');
}

/** The title's own background, and the artwork service's in case the first can't be loaded. */
export function heroBackgrounds(title: TitleWithImages): string[] {
  const imdbId = getImdbId(title);
  return [getBackgroundUrl(title), imdbId && artworkBackgroundUrl(imdbId)]
    .filter((address): address is string => !!address)
    .map(heroSized);
}

const TMDB_BACKDROP = /^\/t\/p\/(?:w300|w780|w1280|w1920|original)\/([^/?#]+)$/;

function sizedBackdrop(address: string, pixelWidth: number): string | undefined {
  const path = address.startsWith(TMDB_IMAGE_BASE_URL) ? address.slice(TMDB_IMAGE_BASE_URL.length) : '';
  const file = TMDB_BACKDROP.exec(path)?.[1];
  const size = pixelWidth > 0 && pixelWidth <= 1280 ? 'w1280' : pixelWidth > 2400 ? 'original' : 'w1920';
  return file && `${TMDB_IMAGE_BASE_URL}/t/p/${size}/${file}`;
}

interface FallbackInput {
  /** The title's own background. */
  own: string | undefined;
  enrich: EnrichEntry | undefined;
  /** Whether to wait for the backend's backdrop. */
  awaitsBackdrop: boolean;
  pxWidth: number;
}

/**
 * The backend's backdrop has no title in it, so it is only used together with a logo. `settled` is false while
 * `awaitsBackdrop`, since a late image is better than one that visibly changes.
 */
export function heroFallbackBackdrop({ own, enrich, awaitsBackdrop, pxWidth }: FallbackInput): HeroArtState {
  const better = enrich?.logo && enrich.backdrop ? sizedBackdrop(enrich.backdrop, pxWidth) : undefined;
  if (better) return { uri: better, settled: true };
  return !enrich && awaitsBackdrop ? { uri: null, settled: false } : { uri: own, settled: true };
}
