import { type ProfileService, profileService } from '#/account/profileService';
import { setBounded } from '#/core/caching';
import { type ApiClient, apiClient } from '#/core/requests/apiClient';
import { cinemetaClient, type PublicClient } from '#/core/requests/publicClients';
import { RequestFailure } from '#/core/requests/requestClient';
import { type KeyValueStorage, storage } from '#/core/storage';
import { asRecord, isRecord, recordsIn } from '#/core/values/records';
import { type Cacheable, type CacheReadOptions, createAddonCache } from '../addonCache';
import { type AddonService, addonService } from '../addonService';
import type { AddonMeta, CacheHints, CatalogItem } from '../addonTypes';
import { type CachePolicy, cachePolicy } from '../protocol/addonProtocolHelpers';
import { readItems, readMeta } from '../protocol/addonResponses';
import { encodePathSegment, InvalidPathSegmentError } from '../protocol/addonUrl';
import { type ResolveOutcome, resolveWithRetry } from '../protocol/resolveWithRetry';
import { number, recordOf, recordsOf, sanitizeFields, strictText, text } from '../sanitizeFields';
import { hasKnownGenres, isKidSafeMeta, kidBlockOf } from './kidSafe';
import { normalizeMetaLists } from './metaLists';
import { isBroadcastType, isMovieOrSeriesType, metaTypeCandidates } from './titleTypes';

const MAX_METAS = 150;
const DEFAULT_TTL = 300;
/**
 * For series without episodes, which may be an add-on's error. They are cached for seconds, so that only simultaneous
 * calls share the response.
 */
const NO_EPISODES_POLICY = { ttl: 5, staleRevalidate: 0, staleError: DEFAULT_TTL };
const MAX_ENRICHED = 50;
const KID_BLOCKS_KEY = 'kinzo.kidBlocks.v2';
/** Key of older data, which is deleted, since it listed unknown titles as suitable for kids. */
const OLDER_KID_BLOCKS_KEY = 'kinzo.kidBlocks.v1';
const MAX_KID_BLOCKS = 5000;

/**
 * Whether a title is blocked for kids. Null if no add-on has the title, or if its genres aren't in English. Undefined
 * if the look-up failed. In these cases an earlier result is used, if there is one.
 */
export type KidBlock = boolean | null | undefined;

export interface CastMember {
  id: number;
  name: string;
  character?: string | null;
  profileUrl?: string | null;
}

export interface PersonCredit {
  imdbId: string;
  type: string;
  title: string;
  poster?: string | null;
  year?: number | null;
  rating?: { value?: number } | null;
}

export interface PersonDetails {
  name: string;
  profileUrl?: string | null;
  knownFor?: string | null;
  birthday?: string | null;
  deathday?: string | null;
  placeOfBirth?: string | null;
  biography?: string | null;
  credits?: PersonCredit[] | null;
}

/** Maps an anime's episode numbers to seasons and episodes on IMDb. */
export interface ServerEpisodeMap {
  imdbId: string;
  episodes: [number: number, season: number, episode: number][];
}

interface CatalogServiceServices {
  addons: Pick<
    AddonService,
    'resolveMeta' | 'metaCacheHints' | 'declaresMetaType' | 'getInstalledAddons' | 'getMetaAddons'
  >;
  publicMeta: PublicClient;
  api: ApiClient;
  profiles: Pick<ProfileService, 'getActiveProfileIsKid'>;
  storage: Pick<KeyValueStorage, 'getJSON' | 'setJSON' | 'removeItem'>;
}

const policyOf = (type: string, { videos }: AddonMeta, hints?: CacheHints): CachePolicy =>
  type === 'series' && !videos?.length ? NO_EPISODES_POLICY : cachePolicy(hints, DEFAULT_TTL);

const isImdbId = (id: string) => /^tt\d+$/.test(id);

const CAST_FIELDS = { id: number, name: text, character: text, profileUrl: strictText };
const PERSON_FIELDS = {
  name: text,
  profileUrl: strictText,
  knownFor: text,
  biography: text,
  birthday: text,
  deathday: text,
  placeOfBirth: text,
  credits: recordsOf({
    type: text,
    title: text,
    poster: strictText,
    year: number,
    rating: recordOf({ value: number }),
  }),
};

/** Details of titles from the add-ons, the public metadata add-on and the backend. */
export function createCatalogService({ addons, publicMeta, api, profiles, storage }: CatalogServiceServices) {
  const metas = createAddonCache<AddonMeta>(MAX_METAS);
  /** IMDb ids by `keyOf`. Null if the title has none. */
  const trackingIds = new Map<string, string | null>();
  let kidBlocks: Map<string, unknown> | undefined;

  async function requestPublicMeta(type: string, id: string): Promise<AddonMeta | null> {
    try {
      const { data } = await publicMeta.get(`/meta/${encodePathSegment(type)}/${encodePathSegment(id)}.json`);
      if (typeof data === 'string') throw new Error('The public add-on did not answer');
      return isRecord(data) ? readMeta(data.meta) : null;
    } catch (error) {
      const isUnknown = error instanceof RequestFailure && error.response?.status === 404;
      if (isUnknown || error instanceof InvalidPathSegmentError) return null;
      throw error;
    }
  }

  async function loadMeta(type: string, id: string): Promise<Cacheable<AddonMeta>> {
    const isUsual = isMovieOrSeriesType(type);
    const asked = addons.getInstalledAddons();
    const failures: unknown[] = [];
    const noteFailure = (error: unknown) => {
      failures.push(error);
      return null;
    };
    for (const candidate of metaTypeCandidates(type, !isUsual && addons.declaresMetaType(type))) {
      const meta = await addons.resolveMeta(candidate, id).catch(noteFailure);
      if (!meta) continue;
      return { value: normalizeMetaLists(meta), policy: policyOf(type, meta, addons.metaCacheHints(meta)) };
    }
    const meta = isUsual ? await requestPublicMeta(type, id).catch(noteFailure) : null;
    // Repeats a look-up that found nothing if the add-ons changed meanwhile, since later calls share its result.
    if (!meta && asked !== addons.getInstalledAddons()) return loadMeta(type, id);
    if (!meta && failures.length > 0) throw failures[0];
    return meta && { value: normalizeMetaLists(meta), policy: policyOf(type, meta) };
  }

  const keyOf = (type: string, id: string) => `${type}:${id}`;
  const metaFor = (type: string, id: string, options?: CacheReadOptions) =>
    metas.get(keyOf(type, id), () => loadMeta(type, id), options);

  /** Returns null if no add-on has the title, and on a kid's profile if it isn't for kids. */
  async function getMetadataOrThrow(type: string, id: string, options?: CacheReadOptions): Promise<AddonMeta | null> {
    const meta = await metaFor(type, id, options);
    return meta && profiles.getActiveProfileIsKid() && !isKidSafeMeta(meta) ? null : meta;
  }

  function blocksFound(): Map<string, unknown> {
    if (!kidBlocks) {
      storage.removeItem(OLDER_KID_BLOCKS_KEY);
      kidBlocks = new Map(Object.entries(asRecord(storage.getJSON(KID_BLOCKS_KEY))));
    }
    return kidBlocks;
  }

  function foundBlock(type: string, id: string): boolean | undefined {
    const found = blocksFound().get(keyOf(type, id));
    return typeof found === 'boolean' ? found : undefined;
  }

  /** Returns the title's record, followed by the public metadata add-on's if the first has no genres in English. */
  async function recordsFor(type: string, id: string): Promise<AddonMeta[] | null> {
    const meta = await metaFor(type, id);
    if (!meta) return null;
    if (hasKnownGenres(meta) || !isMovieOrSeriesType(type) || !isImdbId(id)) return [meta];
    const other = await requestPublicMeta(type, id);
    return other ? [meta, normalizeMetaLists(other)] : [meta];
  }

  async function lookUpKidBlock(type: string, id: string): Promise<KidBlock> {
    const records = await recordsFor(type, id).catch(() => undefined);
    const isBlocked = records && kidBlockOf(records);
    const wasBlocked = foundBlock(type, id);
    if (typeof isBlocked !== 'boolean') {
      return wasBlocked ?? (isBlocked === null && isBroadcastType(type) ? false : isBlocked);
    }
    if (isBlocked !== wasBlocked) {
      setBounded(blocksFound(), keyOf(type, id), isBlocked, MAX_KID_BLOCKS);
      storage.setJSON(KID_BLOCKS_KEY, Object.fromEntries(blocksFound()));
    }
    return isBlocked;
  }

  const findKidBlock = async (type: string, id: string): Promise<KidBlock> =>
    profiles.getActiveProfileIsKid() ? lookUpKidBlock(type, id) : false;

  /** Returns undefined on any failure, since these requests only load optional details. */
  async function payload(request: Promise<{ data: { data?: unknown } }>): Promise<unknown> {
    try {
      return (await request).data.data;
    } catch {
      return undefined;
    }
  }

  async function requestOrThrow(path: string, what: string): Promise<Record<string, unknown>> {
    const { data } = await api.get(path);
    if (data.success !== true) throw new Error(`${what} did not answer`);
    return isRecord(data.data) ? data.data : {};
  }

  const requestEpisodeMap = (catalogId: string) =>
    requestOrThrow(`/metadata/episode-map/${encodeURIComponent(catalogId)}`, 'episode-map');

  async function resolveTrackingIdOrThrow(kind: string, id: string, imdbHint?: string | null): Promise<string | null> {
    const key = keyOf(kind, id);
    const cached = trackingIds.get(key);
    if (cached !== undefined) return cached;
    const path = `/metadata/resolve-id/${encodeURIComponent(kind)}/${encodeURIComponent(id)}`;
    const hint = imdbHint ? `?imdbHint=${encodeURIComponent(imdbHint)}` : '';
    const { imdbId } = await requestOrThrow(path + hint, 'resolve-id');
    const resolved = typeof imdbId === 'string' ? imdbId : null;
    trackingIds.set(key, resolved);
    return resolved;
  }

  return {
    getMetadataOrThrow,

    /**
     * A key that changes with the add-ons, and when switching to or from a kid's profile. Titles that weren't found are
     * then worth another look-up.
     */
    getMetadataSources: (): string =>
      [profiles.getActiveProfileIsKid(), ...addons.getMetaAddons().map(({ manifestUrl }) => manifestUrl)].join(' '),

    /** Returns null on failures too. */
    getMetadata: (type: string, id: string): Promise<AddonMeta | null> =>
      getMetadataOrThrow(type, id).catch(() => null),

    /** Looks up whether the title is blocked for kids. Always false unless the active profile is a kid's. */
    findKidBlock,

    /**
     * Like `findKidBlock`, but for any profile. Reuses earlier results, since it is called for every title of a list.
     */
    findKidBlockOnce: async (type: string, id: string): Promise<KidBlock> =>
      foundBlock(type, id) ?? lookUpKidBlock(type, id),

    /** Titles without any information aren't blocked. */
    isKidBlocked: async (type: string, id: string): Promise<boolean> => (await findKidBlock(type, id)) ?? false,

    /**
     * On a kid's profile, whether a title that another user sent may be shown. Unlike `isKidBlocked`, rejects titles
     * that can't be checked, for example because their add-on isn't installed here.
     */
    isFoundForKids: async (type: string, id: string): Promise<boolean> =>
      (await getMetadataOrThrow(type, id).catch(() => null)) !== null && (await findKidBlock(type, id)) === false,

    peekCachedMeta: (type: string, id: string): AddonMeta | undefined => metas.peek(keyOf(type, id)),

    async enrichMetadata(imdbIds: readonly string[]): Promise<Record<string, unknown>> {
      const asked = [...new Set(imdbIds.filter((id) => /^tt\d/.test(id)))].slice(0, MAX_ENRICHED);
      if (asked.length === 0) return {};
      const found = await payload(api.post('/metadata/enrich', { ids: asked }, { idempotentRetry: true }));
      return isRecord(found) ? found : {};
    },

    async getSimilar(imdbId: string, type: string): Promise<CatalogItem[]> {
      if (!isImdbId(imdbId)) return [];
      const found = await payload(api.get(`/metadata/${encodeURIComponent(type)}/${imdbId}/similar`));
      return Array.isArray(found) ? readItems(found) : [];
    },

    async getTitleCast(type: string, imdbId: string): Promise<CastMember[]> {
      if (!isImdbId(imdbId)) return [];
      const found = await payload(api.get(`/metadata/cast/${encodeURIComponent(type)}/${imdbId}`));
      return recordsIn(found)
        .map((member) => sanitizeFields<CastMember>(member, CAST_FIELDS))
        .filter(({ id, name }) => id !== undefined && name !== undefined);
    },

    async getPerson(personId: number): Promise<PersonDetails | null> {
      if (!Number.isInteger(personId) || personId <= 0) return null;
      const found = await payload(api.get(`/metadata/person/${personId}`));
      const person = isRecord(found) ? sanitizeFields<PersonDetails>(found, PERSON_FIELDS) : null;
      return person?.name === undefined ? null : person;
    },

    resolveTrackingIdOrThrow,

    resolveTrackingIdWithRetry: (
      kind: string,
      id: string,
      imdbHint?: string | null,
      isCancelled?: () => boolean,
    ): Promise<ResolveOutcome> =>
      resolveWithRetry(() => resolveTrackingIdOrThrow(kind, id, imdbHint), isCancelled && { isCancelled }),

    async getEpisodeMap(catalogId: string): Promise<ServerEpisodeMap | null> {
      const { status, imdbId, episodes } = await requestEpisodeMap(catalogId);
      if (status !== 'mapped' || typeof imdbId !== 'string') return null;
      return { imdbId, episodes: Array.isArray(episodes) ? episodes : [] };
    },

    async getAnimeSimklId(catalogId: string): Promise<number | null> {
      const { simklId } = await requestEpisodeMap(catalogId);
      return typeof simklId === 'number' ? simklId : null;
    },
  };
}

export type CatalogService = ReturnType<typeof createCatalogService>;

export const catalogService = createCatalogService({
  addons: addonService,
  publicMeta: cinemetaClient,
  api: apiClient,
  profiles: profileService,
  storage,
});

/** The cached title, even if it is stale or not for kids. */
export const { peekCachedMeta } = catalogService;
