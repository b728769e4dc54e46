import { isRecord } from '#/core/values/records';
import type { AddonMeta, CacheHints, InstalledAddon } from '../addonTypes';
import { inSortOrder, isCapabilityDisabled } from '../list/addonListOps';
import { type AddonHttp, AddonRequestFailure, describeAddonFailure } from './addonHttp';
import { cacheHintsOf } from './addonProtocolHelpers';
import { declaredResources, resourceName, servesResource } from './addonResources';
import { readMeta } from './addonResponses';
import { addonUrl, compactAddonUrl, encodePathSegment, getAddonBaseUrl, InvalidPathSegmentError } from './addonUrl';
import { type PriorityWin, raceInPriority } from './raceInPriority';
import { APP_HEADERS, EPISODES_WAIT_MS, MAX_RESPONSE_BYTES, META_GRACE_MS, META_TIMEOUT_MS } from './requestLimits';

const SLOW_MS = 1200;

const listsType = (types: unknown, type: string): boolean => Array.isArray(types) && types.includes(type);
/** An empty `type` matches every add-on. */
const admitsType = (types: unknown, type: string): boolean =>
  !type || !Array.isArray(types) || types.length === 0 || types.includes(type);

const metaResources = ({ manifest }: InstalledAddon): readonly unknown[] =>
  declaredResources(manifest)?.filter((resource) => resourceName(resource) === 'meta') ?? [];

const isMetaAddon = (addon: InstalledAddon): boolean =>
  addon.enabled && !isCapabilityDisabled(addon, 'meta') && servesResource(addon.manifest, 'meta');

function candidatesFor(type: string, addons: readonly InstalledAddon[]): InstalledAddon[] {
  return addons.filter((addon) => {
    const resources = metaResources(addon);
    const isServed =
      resources.length === 0 || resources.some((resource) => !isRecord(resource) || admitsType(resource.types, type));
    return isMetaAddon(addon) && isServed && admitsType(addon.manifest.types, type);
  });
}

export const metaAddonsIn = (addons: readonly InstalledAddon[]): InstalledAddon[] => addons.filter(isMetaAddon);

/** Whether an add-on lists the type explicitly, rather than accepting all types. */
export const declaresMetaType = (type: string, addons: readonly InstalledAddon[]): boolean =>
  candidatesFor(type, addons).some(
    (addon) =>
      listsType(addon.manifest.types, type) ||
      metaResources(addon).some((resource) => isRecord(resource) && listsType(resource.types, type)),
  );

/** Error statuses that mean "unknown title". */
const UNKNOWN_TITLE = new Set(['400', '404', '410']);

const imdbNumber = (id: string): string | undefined => /^tt0*(\d+)/.exec(id)?.[1];

/** Detects add-ons that send the same film for every request. Ids other than IMDb's can't be compared. */
function isAnotherTitle(asked: string, received: string): boolean {
  const number = imdbNumber(received);
  return number !== undefined && (imdbNumber(asked) ?? number) !== number;
}

export function createMetaRequest(http: AddonHttp) {
  const hints = new WeakMap<AddonMeta, CacheHints>();

  /** Returns null if the add-on doesn't have the title. */
  async function requestMeta(
    baseUrl: string,
    type: string,
    id: string,
    signal: AbortSignal,
  ): Promise<AddonMeta | null> {
    try {
      const path = `meta/${encodePathSegment(type)}/${encodePathSegment(id)}.json`;
      const { data } = await http(addonUrl(baseUrl, path), {
        timeoutMs: META_TIMEOUT_MS,
        maxBytes: MAX_RESPONSE_BYTES,
        headers: APP_HEADERS,
        queue: `${baseUrl} meta`,
        signal,
      });
      // Text instead of JSON may be the login page of a captive portal, and doesn't mean that the title is unknown.
      if (typeof data === 'string') throw new AddonRequestFailure('no_json', undefined);
      const meta = isRecord(data) ? readMeta(data.meta) : null;
      if (!meta || isAnotherTitle(id, meta.id)) return null;
      hints.set(meta, cacheHintsOf(data));
      return meta;
    } catch (error) {
      const code = describeAddonFailure(error);
      if (UNKNOWN_TITLE.has(code) || error instanceof InvalidPathSegmentError) return null;
      const isCancelled = error instanceof AddonRequestFailure && error.isCancelled;
      if (!isCancelled) console.warn(`[AddonService] Meta fetch failed for ${compactAddonUrl(baseUrl)}:`, code);
      throw error;
    }
  }

  return {
    /**
     * Returns null if no add-on has the title. Throws if a request failed and no add-on returned the title. A series
     * without episodes is only returned if it isn't out yet, or if no other add-on sends them within `EPISODES_WAIT_MS`.
     */
    async resolveMeta(type: string, id: string, addons: readonly InstalledAddon[]): Promise<AddonMeta | null> {
      const bases = inSortOrder(candidatesFor(type, addons)).map(({ manifestUrl }) => getAddonBaseUrl(manifestUrl));
      const began = Date.now();
      const failures: unknown[] = [];
      const withoutEpisodes: PriorityWin<AddonMeta>[] = [];
      const episodesWait = new AbortController();
      let timer: ReturnType<typeof setTimeout> | undefined;
      const requestOrNull = async (index: number, signal: AbortSignal) => {
        try {
          const meta = await requestMeta(bases[index]!, type, id, AbortSignal.any([signal, episodesWait.signal]));
          const isUpcoming = Date.parse(meta?.released ?? '') > began;
          if (!meta || type !== 'series' || meta.videos?.length || isUpcoming) return meta;
          withoutEpisodes[index] = { value: meta, index, viaGrace: false };
          timer ??= setTimeout(() => episodesWait.abort(), EPISODES_WAIT_MS);
        } catch (error) {
          failures.push(error);
        }
        return null;
      };
      const requests = bases.map((_, index) => (signal: AbortSignal) => requestOrNull(index, signal));
      const win = (await raceInPriority(requests, META_GRACE_MS)) ?? withoutEpisodes.find(Boolean);
      clearTimeout(timer);
      const elapsed = Date.now() - began;
      if (elapsed >= SLOW_MS) {
        const winner = win ? compactAddonUrl(bases[win.index]!) : 'none';
        const how = win?.viaGrace ? ' (grace)' : '';
        console.info(`[AddonService] Meta ${type} resolved in ${elapsed} ms by ${winner}${how} of ${bases.length}`);
      }
      if (!win && failures.length > 0) throw failures[0];
      return win?.value ?? null;
    },
    metaCacheHints: (meta: AddonMeta): CacheHints => hints.get(meta) ?? {},
  };
}
