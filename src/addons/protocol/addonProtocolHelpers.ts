import { isRecord } from '#/core/values/records';
import { message, t } from '#/i18n/messages';
import type { AddonManifest, AddonMeta, AddonStream, CacheHints, CatalogItem } from '../addonTypes';
import { resourceName } from './addonResources';
import { readItems } from './addonResponses';
import type { GeoCountry } from './geoCountry';

/** In seconds. */
export interface CachePolicy {
  ttl: number;
  /** How long after `ttl` a cached response is served while a new one is fetched. */
  staleRevalidate: number;
  /** How long after `ttl` a cached response is served if the request fails. */
  staleError: number;
}

type CacheDecision = 'fresh' | 'revalidate' | 'expired';

const MIN_TTL = 60;
const WEEK_SECONDS = 604_800;
const MAX_SOURCES = 200;

export function cacheHintsOf(body: unknown): CacheHints {
  if (!isRecord(body)) return {};
  const { cacheMaxAge, staleRevalidate, staleError } = body;
  return { cacheMaxAge, staleRevalidate, staleError };
}

const hintedSeconds = (hint: unknown): number | undefined =>
  typeof hint === 'number' && Number.isFinite(hint) && hint >= 0 ? Math.min(hint, WEEK_SECONDS) : undefined;

export function cachePolicy(hints: CacheHints | undefined, defaultTtl: number): CachePolicy {
  const ttl = hintedSeconds(hints?.cacheMaxAge);
  return {
    ttl: ttl === undefined ? defaultTtl : Math.max(ttl, MIN_TTL),
    staleRevalidate: hintedSeconds(hints?.staleRevalidate) ?? 0,
    staleError: hintedSeconds(hints?.staleError) ?? 0,
  };
}

export function cacheDecision({ ttl, staleRevalidate }: CachePolicy, ageSeconds: number): CacheDecision {
  if (ageSeconds < ttl) return 'fresh';
  return ageSeconds < ttl + staleRevalidate ? 'revalidate' : 'expired';
}

export const cacheServesOnError = ({ ttl, staleError }: CachePolicy, ageSeconds: number): boolean =>
  ageSeconds < ttl + staleError;

export function catalogItems(body: unknown): CatalogItem[] {
  if (!isRecord(body)) return [];
  const entries = [body.metasDetailed, body.metas].find(Array.isArray);
  return entries ? readItems(entries) : [];
}

const countriesOf = ({ behaviorHints }: AddonStream): string[] => {
  const countries: unknown = behaviorHints?.countryWhitelist;
  if (!Array.isArray(countries)) return [];
  return countries.filter((code) => typeof code === 'string').map((code) => code.trim().toLowerCase());
};

export const needsCountry = (streams: readonly AddonStream[]): boolean =>
  streams.some((stream) => countriesOf(stream).some(Boolean));

/** Shows all streams if the user's country is unknown. */
function streamVisibleInCountry(stream: AddonStream, { country, countryAlpha2 }: GeoCountry): boolean {
  const allowed = countriesOf(stream);
  const own = [country, countryAlpha2].map((code) => code?.trim().toLowerCase()).filter((code) => !!code);
  return allowed.length === 0 || own.length === 0 || allowed.some((code) => own.includes(code));
}

export function splitByCountry(streams: readonly AddonStream[], geo: GeoCountry) {
  const visible = streams.filter((stream) => streamVisibleInCountry(stream, geo));
  return { visible, hidden: streams.length - visible.length };
}

export const countryHiddenLine = (hidden: number): string | null =>
  hidden > 0
    ? t('{hidden} {hiddenCount, plural, one {source} other {sources}} not available in your country', {
        hidden: String(hidden),
        hiddenCount: hidden,
      })
    : null;

export function streamSources({ sources }: { sources?: unknown }): string[] {
  if (!Array.isArray(sources)) return [];
  return sources.filter((source) => typeof source === 'string').slice(0, MAX_SOURCES);
}

/** Id of the stream's YouTube video, or null if there is none or the stream has a `url` to play instead. */
export function inAppVideoId({ url, ytId }: AddonStream): string | null {
  return url?.trim() ? null : ytId?.trim() || null;
}

export function metaProtocol({ behaviorHints }: Pick<AddonMeta, 'behaviorHints'>) {
  const defaultVideoId = behaviorHints?.defaultVideoId;
  return {
    directVideoId: typeof defaultVideoId === 'string' && defaultVideoId ? defaultVideoId : null,
    hasScheduledVideos: behaviorHints?.hasScheduledVideos === true,
  };
}

/**
 * The id for a film's sources: its IMDb id, if known. Catalogues with ids of their own, such as TMDB's, list it only as
 * the default video.
 */
export const filmIdOf = (id: string, meta: Pick<AddonMeta, 'behaviorHints'>): string =>
  [id, metaProtocol(meta).directVideoId].find((one) => one && /^tt\d+$/.test(one)) ?? id;

export const isScheduledVideo = (hasScheduledVideos: boolean, released: string | undefined, now: number): boolean =>
  hasScheduledVideos && !!released && Date.parse(released) > now;

/** Whether the add-on only works with a link that its settings page creates for the user. */
export const needsSetup = ({ behaviorHints }: Pick<AddonManifest, 'behaviorHints'>): boolean =>
  behaviorHints?.configurationRequired === true;

export const CONSENT_BOX_LABEL = message('This addon receives what you watch');
export const CONSENT_BOX_NOTE = message("Only for this profile. You can turn it off in the addon's settings.");
export const CONSENT_NEEDS_ACCOUNT = message('Needs a Kinzo account');
export const CONSENT_TOGGLE_LABEL = message('Send what I watch (this profile)');

/** Whether the add-on asks to receive what the user watches. */
export function manifestTracking({ resources }: Pick<AddonManifest, 'resources'>) {
  const names = Array.isArray(resources) ? resources.map(resourceName) : [];
  const player = names.includes('player');
  const library = names.includes('library');
  return { player, library, needsConsent: player || library };
}
