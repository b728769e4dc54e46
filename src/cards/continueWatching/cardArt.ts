import { createSingleFlight, isFresh } from '#/core/caching';
import { apiClient } from '#/core/requests/apiClient';
import { type KeyValueStorage, storage } from '#/core/storage';
import { asRecord, isRecord } from '#/core/values/records';
import { isImdbTitleId } from '#/library/items/libraryRowRules';
import { normalizeRemoteImageUrl } from '../artwork/imageAddresses';

/** Curated images for a wide card. */
interface CardArt {
  logo?: string;
  backdrop?: string;
  backdropHasTitle?: boolean;
  year?: number | string;
}

/** "pending" while the art is loading, null if the title has none. */
export type ContinueArt = CardArt | 'pending' | null;

const CACHE_KEY = 'kinzo.cardArt.v2';
const OLDER_CACHE_KEY = 'kinzo.cardArt.v1';
const FRESH_MS = 7 * 24 * 60 * 60 * 1000;

interface CacheEntry {
  /** Time of the response in epoch milliseconds. */
  at: number;
  art: CardArt | null;
}

function artOf(data: unknown): CardArt | null {
  if (!isRecord(data)) return null;
  const { logo, backdrop, backdropHasTitle, year } = data;
  const address = (value: unknown) => (typeof value === 'string' ? normalizeRemoteImageUrl(value) : undefined);
  return {
    logo: address(logo),
    backdrop: address(backdrop),
    backdropHasTitle: backdropHasTitle === true,
    year: typeof year === 'number' || typeof year === 'string' ? year : undefined,
  };
}

interface CardArtServices {
  storage: Pick<KeyValueStorage, 'getJSON' | 'setJSON' | 'removeItem'>;
  /** The backend's art for the title, or null if it has none. */
  fetchArt(imdbId: string): Promise<unknown>;
  now(): number;
}

/** Caches each title's art for a week, and shares one request between all of its cards. */
export function createCardArtCache({ storage, fetchArt, now }: CardArtServices) {
  let entries: Map<string, CacheEntry> | undefined;
  const share = createSingleFlight<CardArt | null>();

  function readEntries(): Map<string, CacheEntry> {
    if (!entries) {
      storage.removeItem(OLDER_CACHE_KEY);
      const stored = storage.getJSON(CACHE_KEY);
      entries = new Map();
      for (const [imdbId, entry] of Object.entries(asRecord(stored))) {
        if (isRecord(entry) && typeof entry.at === 'number')
          entries.set(imdbId, { at: entry.at, art: artOf(entry.art) });
      }
    }
    return entries;
  }

  async function request(imdbId: string): Promise<CardArt | null> {
    try {
      const art = artOf(await fetchArt(imdbId));
      readEntries().set(imdbId, { at: now(), art });
      storage.setJSON(CACHE_KEY, Object.fromEntries(readEntries()));
      return art;
    } catch {
      // Errors aren't cached, so the title's next card retries.
      return null;
    }
  }

  /** Returns undefined if the cache has no fresh entry. */
  function peek(imdbId: string): CardArt | null | undefined {
    const entry = readEntries().get(imdbId);
    return entry && isFresh(entry.at, FRESH_MS, now()) ? entry.art : undefined;
  }

  return {
    peek,
    /** Never rejects: returns null if the request fails. */
    async load(imdbId: string): Promise<CardArt | null> {
      const art = peek(imdbId);
      if (art !== undefined) return art;
      return share(imdbId, () => request(imdbId));
    },
  };
}

export const cardArtCache = createCardArtCache({
  storage,
  async fetchArt(imdbId) {
    const { data } = (await apiClient.get(`/metadata/art/${imdbId}`)).data;
    if (data === undefined) throw new Error('No answer about the art of a title');
    return data;
  },
  now: Date.now,
});

/** The title's logo, if its art is cached. */
export function peekCardLogo(imdbId: string | null | undefined): string | undefined {
  return imdbId && isImdbTitleId(imdbId) ? cardArtCache.peek(imdbId)?.logo : undefined;
}

interface CardArtView {
  backdrop: string | undefined;
  logo: string | undefined;
  /** False while the art is loading. */
  ready: boolean;
}

export function cardArtView(art: ContinueArt, backdrop: string | null | undefined): CardArtView {
  if (art === 'pending') return { backdrop: undefined, logo: undefined, ready: false };
  if (!art?.backdrop) return { backdrop: backdrop ?? undefined, logo: undefined, ready: true };
  return { backdrop: art.backdrop, logo: art.backdropHasTitle ? undefined : art.logo || undefined, ready: true };
}
