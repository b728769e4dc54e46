import { isRecord } from '#/core/values/records';
import type { AddonMeta, CacheHints, InstalledAddon } from '../addonTypes';
import { inSortOrder, isCapabilityDisabled } from '../list/addonListOps';
import { addonAddress, compactAddonUrl, getAddonBaseUrl, pathStep } from './addonAddress';
import { readMeta } from './addonAnswers';
import { type AddonHttp, AddonRequestFailure, describeAddonFailure } from './addonHttp';
import { cacheHintsOf } from './addonProtocolHelpers';
import { declaredResources, resourceName, servesResource } from './addonResources';
import { raceInPriority } from './raceInPriority';
import { APP_HEADERS, MAX_ANSWER_BYTES } from './requestLimits';

const TIMEOUT_MS = 6000;
const GRACE_MS = 700;
const SLOW_MS = 1200;

const listsType = (types: unknown, type: string): boolean => Array.isArray(types) && types.includes(type);
/** Without a type, whatever the add-on is limited to will do. */
const admitsType = (types: unknown, type: string): boolean =>
  !type || !Array.isArray(types) || types.length === 0 || types.includes(type);

const metaResources = ({ manifest }: InstalledAddon): readonly unknown[] =>
  declaredResources(manifest)?.filter((resource) => resourceName(resource) === 'meta') ?? [];

const isMetaAddon = (addon: InstalledAddon): boolean =>
  addon.enabled && !isCapabilityDisabled(addon, 'meta') && servesResource(addon.manifest, 'meta');

/** The add-ons that may know titles of a type. */
function candidatesFor(type: string, addons: readonly InstalledAddon[]): InstalledAddon[] {
  return addons.filter((addon) => {
    const resources = metaResources(addon);
    const isServed =
      resources.length === 0 || resources.some((resource) => !isRecord(resource) || admitsType(resource.types, type));
    return isMetaAddon(addon) && isServed && admitsType(addon.manifest.types, type);
  });
}

export const hasMetaAddon = (addons: readonly InstalledAddon[]): boolean => addons.some(isMetaAddon);

/** Whether one of them names the type itself, and doesn't merely let it through. */
export const declaresMetaType = (type: string, addons: readonly InstalledAddon[]): boolean =>
  candidatesFor(type, addons).some(
    (addon) =>
      listsType(addon.manifest.types, type) ||
      metaResources(addon).some((resource) => isRecord(resource) && listsType(resource.types, type)),
  );

export function createMetaRequest(http: AddonHttp) {
  /** How long each answer may be kept, for as long as anyone holds the answer. */
  const hints = new WeakMap<AddonMeta, CacheHints>();

  async function askAddon(baseUrl: string, type: string, id: string, signal: AbortSignal): Promise<AddonMeta | null> {
    try {
      const path = `meta/${pathStep(type)}/${pathStep(id)}.json`;
      const { data } = await http(addonAddress(baseUrl, path), {
        timeoutMs: TIMEOUT_MS,
        maxBytes: MAX_ANSWER_BYTES,
        headers: APP_HEADERS,
        line: `${baseUrl} meta`,
        signal,
      });
      const meta = isRecord(data) ? readMeta(data.meta) : null;
      if (meta) hints.set(meta, cacheHintsOf(data));
      return meta;
    } catch (error) {
      const word = describeAddonFailure(error);
      const isCancelled = error instanceof AddonRequestFailure && error.isCancelled;
      if (!isCancelled && word !== '404') {
        console.warn(`[AddonService] Meta fetch failed for ${compactAddonUrl(baseUrl)}:`, word);
      }
      return null;
    }
  }

  return {
    /** Never fails. */
    async resolveMeta(type: string, id: string, addons: readonly InstalledAddon[]): Promise<AddonMeta | null> {
      const bases = inSortOrder(candidatesFor(type, addons)).map(({ manifestUrl }) => getAddonBaseUrl(manifestUrl));
      const began = Date.now();
      const win = await raceInPriority(
        bases.map((baseUrl) => (signal) => askAddon(baseUrl, type, id, signal)),
        GRACE_MS,
      );
      const elapsed = Date.now() - began;
      if (elapsed >= SLOW_MS) {
        const winner = win ? compactAddonUrl(bases[win.index]!) : 'none';
        const how = win?.viaGrace ? ' (grace)' : '';
        console.info(`[AddonService] Meta ${type} resolved in ${elapsed} ms by ${winner}${how} of ${bases.length}`);
      }
      return win?.value ?? null;
    },
    metaCacheHints: (meta: AddonMeta): CacheHints => hints.get(meta) ?? {},
  };
}
